import { createHash } from "node:crypto";
import { readFile, rename, writeFile } from "node:fs/promises";
import type { KeptAdblockRules } from "#platform/browser-engine/contract.ts";

/** The compiled filter lists, so that the next start need not wait for them. */
export class AdblockRulesFile implements KeptAdblockRules {
  constructor(private readonly getFile: () => string) {}

  async read() {
    const bytes = await readFile(this.getFile());
    return { bytes, rulesArtifactId: rulesArtifactIdOf(bytes) };
  }

  /** What can't be written holds until the program ends. */
  async write(bytes: Uint8Array) {
    const file = this.getFile();
    await writeFile(`${file}.tmp`, bytes, { flush: true })
      .then(() => rename(`${file}.tmp`, file))
      .catch(() => {});
  }
}

export function rulesArtifactIdOf(bytes: Uint8Array): string {
  return createHash("sha256").update(bytes).digest("hex");
}
