/*
 * Builds a signed extension package in memory. The files are zipped, the zip is signed together
 * with a short record that holds the extension's id, and a header with the public key, the
 * signature and that record goes in front of the zip. The id comes from the SHA-256 of the public
 * key, so one key gives one id, whatever the files are.
 */
import { createHash, createPublicKey, type KeyObject, sign } from "node:crypto";
import { type Zippable, zipSync } from "fflate";
import { extensionIdOfDigest } from "#shared/url/extension-id.ts";

/** Any day does: the same files make the same package. */
const packedAt = new Date(2026, 0, 1);

/** The form in which extensions are sent: an archive, signed by the key that makes the extension's id. */
export function packExtension(files: Record<string, Uint8Array>, key: KeyObject): Buffer {
  const entries: Zippable = {};
  // Sorted, so that the order in which the caller lists the files doesn't change the bytes.
  for (const name of Object.keys(files).sort()) {
    entries[name] = [files[name] as Uint8Array, { mtime: packedAt }];
  }
  const archive = zipSync(entries);
  const publicKey = publicKeyOf(key);
  // The first 16 bytes of the key's digest stand for the id.
  const signedHeader = field(1, createHash("sha256").update(publicKey).digest().subarray(0, 16));
  // The record's length is signed too, which fixes where the record ends and the archive begins.
  const signed = [
    Buffer.from("CRX3 SignedData\0"),
    uint32(signedHeader.length),
    signedHeader,
    archive,
  ];
  const signature = sign("sha256", Buffer.concat(signed), key);
  const proof = Buffer.concat([field(1, publicKey), field(2, signature)]);
  const header = Buffer.concat([field(2, proof), field(10_000, signedHeader)]);
  return Buffer.concat([Buffer.from("Cr24"), uint32(3), uint32(header.length), header, archive]);
}

export function extensionIdOf(key: KeyObject): string {
  return extensionIdOfDigest(createHash("sha256").update(publicKeyOf(key)).digest("hex"));
}

const publicKeyOf = (key: KeyObject): Buffer =>
  createPublicKey(key).export({ type: "spki", format: "der" });

function uint32(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32LE(value);
  return bytes;
}

/** Of a message of protocol buffers. */
function field(number: number, content: Uint8Array): Buffer {
  // The tag is the field's number times 8, plus 2 for content that has its length in front: field
  // 2 gives 18.
  return Buffer.concat([varint(number * 8 + 2), varint(content.length), content]);
}

function varint(value: number): Buffer {
  const bytes: number[] = [];
  // Seven bits a byte, the lowest first, with 128 added while more follow: 300 becomes 172, 2.
  for (let rest = value; ; rest = Math.floor(rest / 128)) {
    if (rest < 128) return Buffer.from([...bytes, rest]);
    bytes.push((rest % 128) + 128);
  }
}
