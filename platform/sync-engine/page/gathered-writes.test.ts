import { expect, test } from "vitest";
import { GatheredWrites, type SyncFile } from "./gathered-writes.ts";

class MemoryFile implements SyncFile {
  content = new Uint8Array();
  writes = 0;
  isFull = false;

  read(into: Uint8Array, { at }: { at: number }) {
    const found = this.content.subarray(at, at + into.length);
    into.set(found);
    return found.length;
  }
  write(from: Uint8Array, { at }: { at: number }) {
    if (this.isFull) throw new Error("full");
    this.writes++;
    if (at + from.length > this.content.length) this.truncate(at + from.length);
    this.content.set(from, at);
    return from.length;
  }
  truncate(size: number) {
    const cut = this.content.subarray(0, size);
    this.content = new Uint8Array(size);
    this.content.set(cut);
  }
  flush() {}
  close() {}
  getSize() {
    return this.content.length;
  }
}

test("writes pages and the headers in front of them in one piece, by the next flush", () => {
  const file = new MemoryFile();
  const gathered = new GatheredWrites(file);
  for (let at = 32; at < 4032; at += 40) {
    gathered.write(new Uint8Array(32).fill(2), { at: at + 8 });
    gathered.write(new Uint8Array(8).fill(1), { at });
  }
  expect(file.writes).toBe(0);
  gathered.flush();
  expect(file.writes).toBe(1);
  expect([...file.content.subarray(30, 42)]).toEqual([0, 0, 1, 1, 1, 1, 1, 1, 1, 1, 2, 2]);
  expect(file.content).toHaveLength(4032);
});

test("keeps what a full disk refuses until there is room, and reads on", () => {
  const file = new MemoryFile();
  const gathered = new GatheredWrites(file);
  gathered.write(new Uint8Array([1, 2]), { at: 0 });
  file.isFull = true;
  expect(() => gathered.flush()).toThrow("full");
  const into = new Uint8Array(2);
  gathered.read(into, { at: 0 });
  expect([...into]).toEqual([1, 2]);
  file.isFull = false;
  gathered.flush();
  expect([...file.content]).toEqual([1, 2]);
});

test("is the same file to whoever uses it", () => {
  const files = [new MemoryFile(), new GatheredWrites(new MemoryFile())];
  let seed = 7;
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  const results = (act: (file: SyncFile) => unknown) => files.map(act);
  const read = (file: SyncFile, size: number, at: number) => {
    const into = Buffer.alloc(size);
    return `${file.read(into, { at })} ${into.toString("latin1")}`;
  };
  let at = 0;
  for (let step = 0; step < 2000; step++) {
    // Now and then more than is gathered.
    const size = random(100) ? random(400) : random(600_000);
    const action = random(20);
    if (action < 14) {
      results((file) => file.write(new Uint8Array(size).fill(step), { at }));
      at += size;
    } else if (action < 18) {
      const from = random(at + 1);
      const [expected, found] = results((file) => read(file, size, from));
      expect(found === expected).toBe(true);
    } else if (action === 18) {
      at = random(at + 1);
    } else {
      results((file) => file.truncate(at));
      const [expected, found] = results((file) => file.getSize());
      expect(found).toBe(expected);
    }
  }
});
