import { createPrivateKey, generateKeyPairSync, type KeyObject } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync } from "node:fs";
import { readdir, readFile, stat } from "node:fs/promises";
import { join, relative } from "node:path";
import { unzipSync } from "fflate";
import { replaceFile } from "#shared/device/flushed-files.ts";
import { extensionIdOfDigest } from "#shared/url/extension-id.ts";
import { extensionIdOf, packExtension } from "./pack-extension.ts";

export interface OfferedExtension extends ExtensionTexts {
  id: string;
  /** No program may install it. */
  isDamaged?: true;
  file(): Buffer | Promise<Buffer>;
}

interface ExtensionTexts {
  name: string;
  description: string;
  version: string;
  iconDataUrl: string | null;
  permissions: string[];
  /** Patterns of the addresses that it acts on. */
  hostPermissions: string[];
}

type Files = Record<string, Uint8Array>;
type PackageOffer = Promise<OfferedExtension | null>;

/** Beside the built service, and in the checkout. */
const samplesFolder = ["web-store", "samples"]
  .map((name) => join(import.meta.dirname, name))
  .find(existsSync) as string;

/** The extensions that can be installed: ours, three damaged ones, and whatever packages lie in the data folder. */
export class WebStore {
  private readonly folder: string;
  private ours: OfferedExtension[] | null = null;
  /** Read packages by their paths. Each has its time and size, and holds until these change. */
  private readonly packages = new Map<string, { state: string; offered: PackageOffer }>();

  constructor(dataFolder: string) {
    this.folder = join(dataFolder, "web-store");
  }

  async list(): Promise<OfferedExtension[]> {
    this.ours ??= [
      ...readdirSync(samplesFolder).map((name) => this.sample(name)),
      ...this.damaged(),
    ];
    return [...this.ours, ...(await this.added())];
  }

  async find(id: string): Promise<OfferedExtension | undefined> {
    return (await this.list()).find((offered) => offered.id === id);
  }

  private sample(name: string): OfferedExtension {
    const key = this.keyOf(name);
    const files = readFiles(join(samplesFolder, name));
    return {
      id: extensionIdOf(key),
      ...textsOf((path) => files[path]),
      file: () => packExtension(files, key),
    };
  }

  /** What nobody may install. */
  private damaged(): OfferedExtension[] {
    const files = readFiles(join(samplesFolder, "reader"));
    const offer = (name: string, file: (key: KeyObject) => Buffer): OfferedExtension => {
      const key = this.keyOf(`damaged-${name}`);
      return {
        ...textsOf((path) => files[path]),
        id: extensionIdOf(key),
        name: `Damaged: ${name}`,
        description: "Can't be installed.",
        isDamaged: true,
        file: () => file(key),
      };
    };
    return [
      offer("changed", (key) => {
        const file = packExtension(files, key);
        const at = file.length - 100;
        file[at] = (file[at] as number) ^ 1;
        return file;
      }),
      offer("signed by another", () => packExtension(files, this.keyOf("reader"))),
      offer("climbing", (key) =>
        packExtension({ ...files, "../out.txt": Buffer.from("Out") }, key),
      ),
    ];
  }

  /** Chromium packs any extension: `chromium --pack-extension=FOLDER`. What is none is left out. */
  private async added(): Promise<OfferedExtension[]> {
    const names = await readdir(this.folder).catch(() => []);
    const found: OfferedExtension[] = [];
    // One after the other, since all of them may not fit into the memory.
    for (const name of names.filter((name) => name.endsWith(".crx"))) {
      const offered = await this.offerPackage(join(this.folder, name)).catch(() => null);
      if (offered) found.push(offered);
    }
    return found;
  }

  private async offerPackage(path: string): PackageOffer {
    const { mtimeMs, size } = await stat(path);
    const state = `${mtimeMs} ${size}`;
    const known = this.packages.get(path);
    if (known?.state === state) return known.offered;
    const offered = readPackage(path);
    this.packages.set(path, { state, offered });
    return offered;
  }

  /** Made once, so that the id stays. */
  private keyOf(name: string): KeyObject {
    const path = join(this.folder, "keys", `${name.replaceAll(" ", "-")}.pem`);
    if (!existsSync(path)) {
      mkdirSync(join(this.folder, "keys"), { recursive: true, mode: 0o700 });
      const { privateKey } = generateKeyPairSync("rsa", { modulusLength: 2048 });
      replaceFile(path, privateKey.export({ type: "pkcs8", format: "pem" }), { mode: 0o600 });
    }
    return createPrivateKey(readFileSync(path));
  }
}

async function readPackage(path: string): PackageOffer {
  const file = await readFile(path);
  const headerEnd = 12 + file.readUInt32LE(8);
  const archive = file.subarray(headerEnd);
  const id = idInHeader(file.subarray(12, headerEnd));
  // To unpack all of it takes a hundred times as long.
  const unpack = (path: string) =>
    unzipSync(archive, { filter: ({ name }) => name === path })[path];
  return id ? { id, ...textsOf(unpack), file: () => readFile(path) } : null;
}

/** The record that is signed along has nothing but the id, behind a tag and its length. */
function idInHeader(header: Buffer): string | null {
  const tag = Buffer.from([0x82, 0xf1, 0x04, 0x12, 0x0a, 0x10]);
  const at = header.lastIndexOf(tag);
  if (at < 0) return null;
  return extensionIdOfDigest(header.toString("hex", at + tag.length, at + tag.length + 16));
}

function readFiles(folder: string): Files {
  const paths = readdirSync(folder, { recursive: true, encoding: "utf8" });
  const files = paths.map((name) => join(folder, name)).filter((path) => statSync(path).isFile());
  return Object.fromEntries(files.map((path) => [relative(folder, path), readFileSync(path)]));
}

/** In English, as all that the store says. */
function textsOf(fileAt: (path: string) => Uint8Array | undefined): ExtensionTexts {
  const read = (name: string) => {
    const file = fileAt(name);
    return file ? JSON.parse(new TextDecoder().decode(file)) : {};
  };
  const manifest = read("manifest.json");
  const messages = read(`_locales/${manifest.default_locale}/messages.json`);
  const text = (value = "") =>
    value.replace(/__MSG_(\w+)__/g, (_, key) => messages[key]?.message ?? key);
  const { version, permissions = [], host_permissions = [], content_scripts = [] } = manifest;
  const scriptPatterns = content_scripts.flatMap(({ matches = [] }) => matches);
  const icon = fileAt(manifest.icons?.["128"]);
  return {
    name: text(manifest.name),
    description: text(manifest.description),
    version: String(version),
    iconDataUrl: icon ? `data:image/png;base64,${Buffer.from(icon).toString("base64")}` : null,
    permissions,
    hostPermissions: [...new Set<string>([...host_permissions, ...scriptPatterns])],
  };
}
