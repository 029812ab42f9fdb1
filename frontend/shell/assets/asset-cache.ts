import { createHash } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { DesktopHost } from "#platform/desktop/contract.ts";
import { attempt } from "#shared/attempt.ts";
import type { Clock } from "../clock.ts";
import { fetchPicture, type Picture, sanitizeAssetRequestHeaders } from "./fetch-picture.ts";
import { extensionFor, isWindowsIcon, mediaTypeOf, typeOfFile } from "./picture-types.ts";
import { resolveSvgColorScheme } from "./svg-color-scheme.ts";

/** As a page asks for it. */
export interface RemotePicture {
  /** The page's name for the picture. That of a favicon begins with "favicon:". */
  id: string;
  url: string;
  headers?: unknown;
  colorScheme?: unknown;
}

interface StoredPicture {
  uri: string;
  contentType: string;
}

/**
 * Copies of remote pictures for the pages of all windows, one file for each id. The pages decide what comes and what
 * goes.
 */
export class AssetCache {
  /** Two windows often miss the same picture at once. */
  private readonly running = new Map<string, Promise<StoredPicture | null>>();

  constructor(
    private readonly folder: string,
    private readonly host: Pick<DesktopHost, "app" | "images">,
    private readonly clock: Clock,
  ) {}

  read(id: string): string | null {
    const [file] = this.filesOf(id);
    const contentType = file && typeOfFile(file);
    return contentType ? dataUri(readFileSync(file), contentType) : null;
  }

  /** Null for a picture that does not come. The copy that was there stays then. */
  writeRemote(request: RemotePicture): Promise<StoredPicture | null> {
    const key = JSON.stringify(request);
    const running =
      this.running.get(key) ?? this.fetchAndStore(request).finally(() => this.running.delete(key));
    this.running.set(key, running);
    return running;
  }

  delete(id: string) {
    for (const file of this.filesOf(id)) attempt(() => rmSync(file));
  }

  private async fetchAndStore({ id, url, headers, colorScheme }: RemotePicture) {
    const fetched = await fetchPicture(this.clock, url, {
      // Some sites give pictures to browsers alone.
      "User-Agent": this.host.app.userAgentFallback,
      ...sanitizeAssetRequestHeaders(headers),
    });
    if (!fetched) return null;
    const { bytes, contentType } = this.toDrawable(fetched, id, colorScheme);
    mkdirSync(this.folder, { recursive: true });
    this.delete(id);
    const file = join(this.folder, keyOf(id) + extensionFor(contentType));
    // A program that ends here must not leave half a picture.
    writeFileSync(`${file}.tmp`, bytes);
    renameSync(`${file}.tmp`, file);
    return { uri: dataUri(bytes, contentType), contentType };
  }

  private toDrawable({ bytes, contentType }: Picture, id: string, colorScheme: unknown): Picture {
    if (isWindowsIcon(contentType)) {
      const asPng = this.iconToPng(bytes);
      if (asPng.length > 0) return { bytes: asPng, contentType: "image/png" };
    }
    if (id.startsWith("favicon:") && mediaTypeOf(contentType) === "image/svg+xml") {
      const svg = Buffer.from(bytes).toString("utf8");
      const scheme = colorScheme === "light" ? "light" : "dark";
      return { bytes: Buffer.from(resolveSvgColorScheme(svg, scheme)), contentType };
    }
    return { bytes, contentType };
  }

  /** Many a "favicon.ico" is no icon file. What any browser draws is not decoded here, where all windows would wait. */
  private iconToPng(bytes: Uint8Array): Uint8Array {
    const start = Buffer.from(bytes.subarray(0, 4)).toString("latin1");
    if (start === "\x89PNG") return bytes;
    return start === "\0\0\x01\0" ? this.host.images.fromBytes(bytes).toPNG() : new Uint8Array();
  }

  private filesOf(id: string): string[] {
    const key = keyOf(id);
    const names = attempt(() => readdirSync(this.folder)) ?? [];
    const own = names.filter((name) => name === key || name.startsWith(`${key}.`));
    return own.map((name) => join(this.folder, name));
  }
}

/** An id holds an address, which is no name for a file. */
function keyOf(id: string): string {
  return createHash("sha256").update(id).digest("hex");
}

function dataUri(bytes: Uint8Array, contentType: string): string {
  return `data:${contentType};base64,${Buffer.from(bytes).toString("base64")}`;
}
