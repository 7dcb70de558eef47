import { webidl } from "quillmere:internal/webidl";

globalThis.webidl = webidl;
