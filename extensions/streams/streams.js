// Puts the stream classes on the global object.

import {
    CompressionStream, DecompressionStream, TextDecoderStream, TextEncoderStream,
} from "quillmere:internal/streams/codecs";
import {
    ReadableStream, ReadableStreamBYOBReader, ReadableStreamDefaultController, ReadableStreamDefaultReader,
} from "quillmere:internal/streams/readable";
import { ReadableByteStreamController, ReadableStreamBYOBRequest } from "quillmere:internal/streams/bytes";
import {
    WritableStream, WritableStreamDefaultController, WritableStreamDefaultWriter,
} from "quillmere:internal/streams/writable";
import { TransformStream, TransformStreamDefaultController } from "quillmere:internal/streams/transform";
import { streamTransfer } from "quillmere:internal/streams/transfer";
import { ByteLengthQueuingStrategy, CountQueuingStrategy } from "quillmere:internal/streams/strategies";

const classes = {
    CompressionStream, DecompressionStream, TextEncoderStream, TextDecoderStream, ReadableStream,
    ReadableStreamDefaultReader, ReadableStreamBYOBReader, ReadableStreamDefaultController,
    ReadableByteStreamController, ReadableStreamBYOBRequest, WritableStream, WritableStreamDefaultWriter,
    WritableStreamDefaultController, TransformStream, TransformStreamDefaultController, CountQueuingStrategy,
    ByteLengthQueuingStrategy,
};

for (const [name, value] of Object.entries(classes)) {
    const { prototype } = value;
    for (const key of Reflect.ownKeys(prototype)) {
        if (key !== "constructor") Object.defineProperty(prototype, key, { enumerable: true });
    }
    Object.defineProperty(prototype, Symbol.toStringTag, { value: name, configurable: true });
    Object.defineProperty(globalThis, name, { value, writable: true, configurable: true });
}
Object.defineProperty(ReadableStream.prototype, Symbol.asyncIterator, {
    value: ReadableStream.prototype.values, writable: true, enumerable: true, configurable: true,
});

globalThis.__quillmere_stream_transfer = __quillmere__.internal_stream_transfer = streamTransfer;
