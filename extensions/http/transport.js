// What a WebSocket reads from and writes to.

const { httpClose, streamLimitPatience, streamRead, streamWrite } = import.meta.native;

export const transportOver = id => ({
    async read() {
        const bytes = await streamRead(id, 32768);
        return bytes.length ? bytes : null;
    },
    write: bytes => streamWrite(id, bytes),
    limitPatience: milliseconds => streamLimitPatience(id, milliseconds),
    close: () => httpClose(id, true),  // the last frame must arrive
});
