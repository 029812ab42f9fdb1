import { resolve } from "node:path";

/** Tells where the paths that callers name lie on this disk. */
export class Places {
  constructor(readonly home: string) {}

  resolve(path: string): string {
    return resolve(this.home, path.replace(/^~(?=\/|$)/, this.home));
  }
}
