import {
  createPrivateKey,
  createPublicKey,
  generateKeyPairSync,
  type KeyObject,
} from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

interface UpdateKeys {
  privateKey: KeyObject;
  /** As text, which every build carries. */
  publicKey: string;
}

/** By which the program knows that a release is ours. The first packaged build makes them, and the service keeps them. */
export function updateKeys(): UpdateKeys {
  const folder = process.env.SERVICE_DATA || ".data";
  const file = join(folder, "update-key.pem");
  if (!existsSync(file)) {
    const { privateKey } = generateKeyPairSync("ed25519");
    mkdirSync(folder, { recursive: true });
    const text = privateKey.export({ type: "pkcs8", format: "pem" });
    // Another build may make one at the same moment.
    try {
      writeFileSync(file, text, { flag: "wx", mode: 0o600 });
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    }
  }
  const privateKey = createPrivateKey(readFileSync(file));
  const publicKey = createPublicKey(privateKey).export({ type: "spki", format: "pem" });
  return { privateKey, publicKey: String(publicKey) };
}
