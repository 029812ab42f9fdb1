import { encode } from "jpeg-js";
import { PNG } from "pngjs";
import { expect, test } from "vitest";
import { images } from "./images.ts";

const size = { width: 3, height: 2 };
const png = PNG.sync.write(Object.assign(new PNG({ ...size }), { data: Buffer.alloc(24, 200) }));
const jpeg = encode({ ...size, data: Buffer.alloc(24, 200) }, 90).data;

/** An icon file with a smaller picture first: it ends with the pictures that its head lists. */
function icon(...pictures: { width: number; bytes: Buffer }[]): Buffer {
  const head = Buffer.alloc(6 + 16 * pictures.length);
  head.writeUInt16LE(1, 2);
  head.writeUInt16LE(pictures.length, 4);
  let offset = head.length;
  for (const [index, { width, bytes }] of pictures.entries()) {
    const entry = 6 + 16 * index;
    head[entry] = width;
    head.writeUInt32LE(bytes.length, entry + 8);
    head.writeUInt32LE(offset, entry + 12);
    offset += bytes.length;
  }
  return Buffer.concat([head, ...pictures.map(({ bytes }) => bytes)]);
}

const dot = PNG.sync.write(new PNG({ width: 1, height: 1 }));

test.for<[string, Buffer, object | null]>([
  ["a PNG", png, size],
  ["a JPEG", jpeg, size],
  ["an icon file", icon({ width: 1, bytes: dot }, { width: 3, bytes: png }), size],
  ["an icon file without end", icon(...Array(65).fill({ width: 1, bytes: dot })), null],
  ["a broken PNG", png.subarray(0, 40), null],
  ["a text", Buffer.from("<svg></svg>"), null],
])("reads %s", ([, bytes, expected]) => {
  const image = images.fromBytes(bytes);
  expect(image.isEmpty() ? null : image.getSize()).toEqual(expected);
  const copy = images.fromDataURL(image.toDataURL());
  expect(copy.toPNG()).toEqual(image.toPNG());
  expect(images.fromBytes(image.toJPEG(80)).isEmpty()).toBe(image.isEmpty());
});
