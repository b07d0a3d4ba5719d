/**
 * Reads an archive file by file, plain or gzip-compressed, in the formats that common programs
 * write. An archive that different programs would unpack differently is refused.
 */
import { pipeline, type Readable } from "node:stream";
import { createGunzip } from "node:zlib";
import { openRegularFile } from "./regularFiles.js";

export interface TarMember {
  /** The path in the entry's own header. */
  path: string;
  /** Paths for this entry from preceding extended headers. */
  givenPaths: readonly string[];
  kind: "file" | "folder" | "other";
  /** The content in the archive differs from what is unpacked. */
  isRewritten: boolean;
  size: number;
}

const BLOCK = 512;
const MAX_EXTENDED_HEADER_BYTES = 1024 * 1024;
/** Callers remember something about each one. */
const MAX_MEMBERS = 100_000;

/** `onMember` returns a function that receives the entry's content, or undefined to skip it. */
export async function readTar(
  file: string,
  maxBytes: number,
  onMember: (member: TarMember) => ((bytes: Buffer) => void) | undefined,
): Promise<void> {
  const source = createSource(await openContent(file), maxBytes);
  let records: ExtendedRecords | undefined;
  let longNames: string[] = [];
  let members = 0;
  try {
    for (;;) {
      const block = await source.read(BLOCK, "may end here");
      if (block.length === 0) return;
      if (isZero(block)) return await requireZeros(source);
      const header = readHeader(block);
      if (/[xgLK]/.test(header.type)) {
        if (header.size > MAX_EXTENDED_HEADER_BYTES) throw new Error("a header is too long");
        const content = await source.read(header.size);
        await source.read(paddingOf(header.size));
        if (header.type === "L" && longNames.push(textOf(content)) > 1) {
          throw new Error("a member has two long names");
        }
        if (header.type === "x") {
          // Some programs use the first such header, others the last.
          if (records) throw new Error("a member has two extended headers");
          records = readRecords(content);
          refuseUnknownKeys(records);
        }
        if (header.type === "g") {
          const shared = readRecords(content);
          refuseUnknownKeys(shared);
          refuseSharedNames(shared);
        }
        continue;
      }
      members += 1;
      if (members > MAX_MEMBERS) throw new Error(`it has more than ${MAX_MEMBERS} members`);
      const member = memberOf(header, records ?? new Map(), longNames);
      await source.pass(member.size, onMember(member) ?? (() => {}));
      await source.read(paddingOf(member.size));
      records = undefined;
      longNames = [];
    }
  } finally {
    await source.close();
  }
}

// Bytes

interface Source {
  /** Returns at most this many bytes, and none at the end. */
  next(atMost: number): Promise<Buffer>;
  read(length: number, end?: "may end here"): Promise<Buffer>;
  pass(length: number, take: (bytes: Buffer) => void): Promise<void>;
  close(): Promise<unknown>;
}

async function openContent(file: string): Promise<AsyncIterable<Buffer>> {
  const handle = await openRegularFile(file);
  const { buffer } = await handle.read(Buffer.alloc(2), 0, 2, 0);
  const { size } = await handle.stat();
  const bytes = handle.createReadStream({ start: 0 });
  const isGzip = buffer.equals(Buffer.from([0x1f, 0x8b]));
  return isGzip ? unzipped(bytes, size) : bytes;
}

async function* unzipped(bytes: Readable, size: number): AsyncGenerator<Buffer> {
  const unzip = createGunzip();
  // Errors reach the reader of the last stream.
  yield* pipeline(bytes, unzip, () => {});
  // This decompressor stops at zero bytes, while others continue with the next compressed part.
  if (unzip.bytesWritten < size) {
    throw new Error("there is something behind the compressed archive");
  }
}

function createSource(content: AsyncIterable<Buffer>, maxBytes: number): Source {
  const chunks = content[Symbol.asyncIterator]();
  let rest: Buffer = Buffer.alloc(0);
  let total = 0;
  const source: Source = {
    async next(atMost) {
      while (rest.length === 0) {
        const { done, value } = await chunks.next();
        if (done) return rest;
        total += value.length;
        if (total > maxBytes) throw new Error(`it holds more than ${maxBytes} bytes`);
        rest = value;
      }
      const part = rest.subarray(0, atMost);
      rest = rest.subarray(part.length);
      return part;
    },
    async read(length, end) {
      const parts: Buffer[] = [];
      let missing = length;
      while (missing > 0) {
        const part = await source.next(missing);
        if (part.length === 0 && missing === length && end) break;
        if (part.length === 0) throw new Error("the archive ends too early");
        parts.push(part);
        missing -= part.length;
      }
      return Buffer.concat(parts);
    },
    async pass(length, take) {
      for (let missing = length; missing > 0; ) {
        const part = await source.next(missing);
        if (part.length === 0) throw new Error("the archive ends too early");
        take(part);
        missing -= part.length;
      }
    },
    close: async () => chunks.return?.(),
  };
  return source;
}

function paddingOf(size: number): number {
  return (BLOCK - (size % BLOCK)) % BLOCK;
}

function isZero(bytes: Buffer): boolean {
  return bytes.every((byte) => byte === 0);
}

/** Programs stop at the end mark, so nobody would notice content after it. */
async function requireZeros(source: Source): Promise<void> {
  for (;;) {
    const bytes = await source.next(64 * 1024);
    if (bytes.length === 0) return;
    if (!isZero(bytes)) throw new Error("there is something behind the archive's end mark");
  }
}

// Headers

interface Header {
  path: string;
  size: number;
  type: string;
}

function readHeader(block: Buffer): Header {
  const sum = block.reduce((total, byte, at) => total + (at >= 148 && at < 156 ? 32 : byte), 0);
  if (sum !== numberIn(block.subarray(148, 156))) throw new Error("a header's checksum is wrong");
  const type = block.toString("latin1", 156, 157);
  const magic = block.toString("latin1", 257, 265);
  const prefix = block.subarray(345, 500);
  const name = textOf(block.subarray(0, 100));
  const size = numberIn(block.subarray(124, 136));
  if (magic === "ustar\u000000") {
    return { path: isZero(prefix) ? name : `${textOf(prefix)}/${name}`, size, type };
  }
  const isOlder = magic === "ustar  \0" || magic === "\0".repeat(8);
  // Some programs would use this field as the beginning of the path.
  const isClear = type === "S" || isZero(prefix);
  if (!isOlder || !isClear) throw new Error("a header has an unknown form");
  return { path: name, size, type };
}

function numberIn(field: Buffer): number {
  const digits = /^ *([0-7]*)[ \0]*$/.exec(field.toString("latin1"))?.[1];
  if (digits === undefined) throw new Error("a header holds no number where one should be");
  return Number.parseInt(digits || "0", 8);
}

function textOf(field: Buffer): string {
  return field.toString().split("\0", 1)[0] ?? "";
}

type ExtendedRecords = ReadonlyMap<string, string>;

/** Each record consists of its length, a key and a value: "19 path=report.txt\n". */
function readRecords(content: Buffer): ExtendedRecords {
  const records = new Map<string, string>();
  for (let start = 0; start < content.length; ) {
    const digits = /^\d{1,7}(?= )/.exec(content.toString("latin1", start, start + 8))?.[0] ?? "";
    const end = start + Number(digits);
    const record = content.toString("utf8", start + digits.length + 1, end - 1);
    const equals = record.indexOf("=");
    const key = record.slice(0, equals);
    if (equals < 1 || end > content.length || content[end - 1] !== 0x0a || records.has(key)) {
      throw new Error("an extended header is damaged");
    }
    records.set(key, record.slice(equals + 1));
    start = end;
  }
  return records;
}

/** What belongs to a file besides its content. */
const HARMLESS_KEYS =
  /^(?:path|linkpath|[acm]time|[ug]id|[ug]name|comment|charset|hdrcharset|RHT\.security\.selinux|(?:SCHILY|LIBARCHIVE)\.(?:xattr\..*|acl\..*|dev|ino|nlink|fflags|devmajor|devminor|creationtime|symlinktype))$/s;

/** With other keys, such as `SCHILY.realsize`, some programs unpack other content. */
function refuseUnknownKeys(records: ExtendedRecords): void {
  const unknown = [...records.keys()].find((key) => !HARMLESS_KEYS.test(key) && !isContentKey(key));
  if (unknown !== undefined) throw new Error("an extended header may change a member's content");
}

/** Programs disagree on how long such a header is valid. */
function refuseSharedNames(records: ExtendedRecords): void {
  if (records.has("path") || rewritesContent(records)) {
    throw new Error("one header gives several members their name or size");
  }
}

/** Whether the unpacked content differs, because gaps are filled in or another size applies. */
function rewritesContent(records: ExtendedRecords): boolean {
  return [...records.keys()].some(isContentKey);
}

function isContentKey(key: string): boolean {
  return key === "size" || key.startsWith("GNU.sparse.");
}

function memberOf(
  { path, size: ownSize, type }: Header,
  records: ExtendedRecords,
  longNames: readonly string[],
): TarMember {
  const kind = kindOf(type, path);
  const size = records.has("size") ? Number(records.get("size")) : ownSize;
  if (!Number.isSafeInteger(size) || size < 0) throw new Error("an extended header is damaged");
  // Only some programs would skip this content.
  if (kind !== "file" && type !== "S" && size > 0)
    throw new Error("a member without content has some");
  return {
    path,
    givenPaths: [...longNames, records.get("path") ?? []].flat(),
    kind,
    isRewritten: type === "S" || rewritesContent(records),
    size,
  };
}

/** The oldest format has no type for folders, only a slash at the end of the name. */
function kindOf(type: string, path: string): TarMember["kind"] {
  if (type === "5") return "folder";
  if (!["0", "\0", "7"].includes(type)) return "other";
  return path.endsWith("/") ? "folder" : "file";
}
