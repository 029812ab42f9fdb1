// What Postgres and its clients send each other: a letter, the length of the rest, and the rest.

const headLength = 5;

export function packet(letter: string, body: Uint8Array | string): Buffer {
  const content = Buffer.from(body);
  const head = Buffer.alloc(headLength, letter);
  head.writeUInt32BE(content.length + headLength - 1, 1);
  return Buffer.concat([head, content]);
}

export const syncPacket = packet("S", "");

export function query(sql: string): Buffer {
  return packet("Q", `${sql}\0`);
}

/** Tells a client why its connection ends. */
export function farewell(code: string, message: string): Buffer {
  return packet("E", `SFATAL\0VFATAL\0C${code}\0M${message}\0\0`);
}

export function warning(message: string): Buffer {
  return packet("N", `SWARNING\0VWARNING\0C01000\0M${message}\0\0`);
}

export function letterOf(packet: Uint8Array | undefined): string {
  return String.fromCharCode(packet?.[0] ?? 0);
}

/** Puts together the packets of a stream, however it is cut. */
export class PacketReader {
  private chunks: Buffer[] = [];
  private size = 0;
  private needed = headLength;

  *read(chunk: Buffer): Generator<Buffer> {
    this.chunks.push(chunk);
    this.size += chunk.length;
    if (this.size < this.needed) return;
    let rest = this.chunks.length === 1 ? chunk : Buffer.concat(this.chunks);
    for (;;) {
      this.needed = rest.length < headLength ? headLength : 1 + rest.readUInt32BE(1);
      if (rest.length < this.needed) break;
      yield rest.subarray(0, this.needed);
      rest = rest.subarray(this.needed);
    }
    this.chunks = [rest];
    this.size = rest.length;
  }
}
