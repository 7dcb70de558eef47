// quillmere-internal:connection, what scripts may use of connections.

export { Conn, connectConnection, connectTls, listen, Listener, startTls } from "quillmere:internal/sockets/conn";
