import { close, constants, fstatSync, ftruncate, openSync, read, write } from "node:fs";
import { Writable } from "node:stream";
import { promisify } from "node:util";

const readAt = promisify(read);
const writeAt = promisify(write);
const truncateTo = promisify(ftruncate);

interface Bounds {
  /** The file gets only a little longer than this. */
  bytes: number;
  /** How much of the end is kept at least. */
  endBytes: number;
  /** Stands between the beginning and the end. */
  note: string;
}

/**
 * Writes a file that keeps its beginning and its end, whatever its length. It is complete at any
 * moment, because the application may be killed.
 */
export class BoundedFile extends Writable {
  readonly #fd: number;
  readonly #bounds: Bounds;
  #size: number;
  /** Where the end begins. Undefined as long as nothing is left out. */
  #end: number | undefined;

  constructor(file: string, bounds: Bounds, highWaterMark: number) {
    super({ highWaterMark });
    this.#fd = openSync(file, constants.O_RDWR | constants.O_CREAT);
    this.#size = fstatSync(this.#fd).size;
    this.#bounds = bounds;
  }

  override _writev(parts: { chunk: Buffer }[], done: (error?: Error | null) => void): void {
    this.#add(Buffer.concat(parts.map(({ chunk }) => chunk))).then(() => done(), done);
  }

  override _destroy(error: Error | null, done: (error?: Error | null) => void): void {
    close(this.#fd, (failure) => done(error ?? failure));
  }

  async #add(bytes: Buffer): Promise<void> {
    if (this.#end !== undefined) {
      await this.#addToEnd(bytes, this.#end);
      return;
    }
    const room = this.#bounds.bytes - this.#size;
    await this.#append(bytes.subarray(0, room));
    if (bytes.length <= room) return;
    await this.#append(Buffer.from(this.#bounds.note));
    this.#end = this.#size;
    await this.#addToEnd(bytes.subarray(room), this.#end);
  }

  /** The end grows to twice its length, and is then shortened again. */
  async #addToEnd(bytes: Buffer, end: number): Promise<void> {
    const { endBytes } = this.#bounds;
    if (this.#size - end + bytes.length > 2 * endBytes) {
      const kept = Math.min(Math.max(0, endBytes - bytes.length), this.#size - end);
      const { buffer } = await readAt(this.#fd, Buffer.alloc(kept), 0, kept, this.#size - kept);
      this.#size = end;
      await this.#append(buffer);
      await truncateTo(this.#fd, this.#size);
    }
    await this.#append(bytes.subarray(-2 * endBytes));
  }

  async #append(bytes: Uint8Array): Promise<void> {
    let written = 0;
    while (written < bytes.length) {
      const left = bytes.length - written;
      const { bytesWritten } = await writeAt(this.#fd, bytes, written, left, this.#size);
      written += bytesWritten;
      this.#size += bytesWritten;
    }
  }
}
