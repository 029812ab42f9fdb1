/*
 * Takes a CRX file apart into its zip archive and its signer, and checks a signer's signature.
 * Reading proves nothing by itself: `readCrxPackage` only collects the key, the signature and the
 * exact bytes that were signed, and `isSignatureValid` must be called with them. Both header
 * versions end in the same shape, so callers needn't know which one they had.
 */
import { createHash, createPublicKey, createVerify } from "node:crypto";
import { extensionIdOfDigest } from "#shared/url/extension-id.ts";

/** What a store sends: an archive, and who has signed it. */
export interface CrxPackage {
  /** A zip archive. */
  archive: Buffer;
  /** Null for a package that nobody has signed. */
  signer: Signer | null;
}

interface Signer {
  /** In the DER form. The extension's id is made of it. */
  publicKey: Buffer;
  signature: Buffer;
  algorithm: "RSA-SHA1" | "RSA-SHA256";
  /**
   * In the order in which the verifier must take them; joined together they are the signed
   * message.
   */
  signed: Buffer[];
}

const magic = "Cr24";

/** Of each version the fields before what has a length of its own. */
const fixedBytes = { 2: 16, 3: 12 };

export function readCrxPackage(file: Buffer): CrxPackage {
  const start = file.toString("latin1", 0, 4);
  if (start !== magic) throw new Error(`Not a CRX file (magic: ${start})`);
  // A file of fewer than 8 bytes counts as version 0, so it fails as unsupported and not with a
  // range error from the read.
  const version = file.length < 8 ? 0 : file.readUInt32LE(4);
  if (version !== 2 && version !== 3) throw new Error(`Unsupported CRX version: ${version}`);
  if (file.length < fixedBytes[version]) throw new Error("The CRX file ends in its header");
  return version === 2 ? readVersion2(file) : readVersion3(file);
}

/**
 * The length of the key stands at byte 8, that of the signature at byte 12, and the key starts at
 * 16. With a key of 294 bytes and a signature of 256, the signature starts at 310 and the archive
 * at 566.
 */
function readVersion2(file: Buffer): CrxPackage {
  const keyEnd = 16 + file.readUInt32LE(8);
  const archiveStart = keyEnd + file.readUInt32LE(12);
  const archive = file.subarray(archiveStart);
  const publicKey = file.subarray(16, keyEnd);
  const signature = file.subarray(keyEnd, archiveStart);
  const signer: Signer = { publicKey, signature, algorithm: "RSA-SHA1", signed: [archive] };
  return { archive, signer: publicKey.length ? signer : null };
}

function readVersion3(file: Buffer): CrxPackage {
  const headerEnd = 12 + file.readUInt32LE(8);
  const fields = [...readFields(file.subarray(12, headerEnd))];
  const archive = file.subarray(headerEnd);
  const signedHeader = fields.findLast(({ number }) => number === 10_000)?.content;
  // Each field 2 is a message of its own, with the key in field 1 and the signature in field 2.
  // One without a key is dropped next, as it names no signer.
  const proofs = fields
    .filter(({ number }) => number === 2)
    .map(({ content }) => ({ publicKey: fieldOf(content, 1), signature: fieldOf(content, 2) }));
  const candidates = proofs.filter(({ publicKey }) => publicKey.length > 0);
  // The store signs every package too, always by the same key.
  const crxId = fieldOf(signedHeader ?? Buffer.alloc(0), 1);
  // Prefers the proof whose key hashes to the id in the signed header, because that key is the
  // extension's own. If none matches, the first with a key is taken.
  const chosen = candidates.find(({ publicKey }) => crxId.equals(idBytesOf(publicKey)));
  const proof = chosen ?? candidates[0];
  if (!proof) return { archive, signer: null };

  // The signature covers a fixed prefix, the length of the signed header in four bytes, that
  // header and the archive. Any change to this order or to the length makes verification fail.
  const length = Buffer.alloc(4);
  length.writeUInt32LE(signedHeader?.length ?? 0);
  const signed = [
    Buffer.from("CRX3 SignedData\0"),
    length,
    signedHeader ?? Buffer.alloc(0),
    archive,
  ];
  return { archive, signer: { ...proof, algorithm: "RSA-SHA256", signed } };
}

/** As Chrome names an extension: 32 letters from "a" to "p". */
export function extensionIdFromPublicKey(publicKey: Buffer): string {
  return extensionIdOfDigest(idBytesOf(publicKey).toString("hex"));
}

/**
 * The first 16 bytes of the hash. They give 32 hex digits, one for each letter of the id.
 */
const idBytesOf = (publicKey: Buffer) =>
  createHash("sha256").update(publicKey).digest().subarray(0, 16);

export function isSignatureValid(signer: Signer): boolean {
  const { publicKey, signature, algorithm, signed } = signer;
  try {
    const key = createPublicKey({ key: publicKey, format: "der", type: "spki" });
    if (key.asymmetricKeyType !== "rsa") return false;
    const verifier = createVerify(algorithm);
    for (const part of signed) verifier.update(part);
    return verifier.verify(key, signature);
  } catch {
    // A key that can't be parsed ends here, so callers get false and needn't catch anything.
    return false;
  }
}

interface Field {
  number: number;
  content: Buffer;
}

const fieldOf = (message: Buffer, number: number): Buffer =>
  [...readFields(message)].find((field) => field.number === number)?.content ?? Buffer.alloc(0);

/** The texts and records in a message of protocol buffers; other fields are passed over. */
function* readFields(message: Buffer): Generator<Field> {
  let at = 0;
  const readVarint = () => {
    let value = 0;
    // Seven bits a byte, the lowest first. Multiplying avoids the 32-bit limit of JavaScript's
    // shifts. The bytes 130, 241, 4 give 2 + 113 * 128 + 4 * 16384 = 80002, which as a tag is
    // field 10000 with wire type 2.
    for (let scale = 1; at < message.length; scale *= 128) {
      const byte = message[at++] as number;
      value += (byte & 127) * scale;
      if (byte < 128) return value;
    }
    throw new Error("Invalid CRX protobuf varint");
  };
  while (at < message.length) {
    const tag = readVarint();
    const wireType = tag % 8;
    if (wireType === 0) readVarint();
    else if (wireType === 1) at += 8;
    else if (wireType === 5) at += 4;
    else if (wireType === 2) {
      const length = readVarint();
      yield { number: Math.floor(tag / 8), content: message.subarray(at, at + length) };
      at += length;
    } else throw new Error(`Unsupported CRX protobuf wire type: ${wireType}`);
  }
}
