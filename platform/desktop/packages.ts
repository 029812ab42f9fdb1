import { createRequire } from "node:module";
import type decodeIco from "decode-ico";

const load = createRequire(import.meta.url);

/** Loaded at their first use: together they would hold up the start of Chromium by a tenth of a second. */
export const packages = {
  get PNG() {
    return (load("pngjs") as typeof import("pngjs")).PNG;
  },
  get jpeg(): typeof import("jpeg-js") {
    return load("jpeg-js");
  },
  get decodeIco(): typeof decodeIco {
    return load("decode-ico");
  },
  get semver(): typeof import("semver") {
    return load("semver");
  },
  get yaml(): typeof import("yaml") {
    return load("yaml");
  },
  get x11(): typeof import("x11") {
    return load("x11");
  },
};

/** For a process of its own, which can't find them by itself. */
export const packagePath = (name: string) => load.resolve(name);
