import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { toPageUrl } from "#shared/url/scheme-url.ts";
import type { ContextMenuDetails } from "../../contract.ts";
import type { ChromiumHost } from "../host.ts";
import { scriptOf } from "./injected.ts";
import type { ChromiumPage } from "./page.ts";
import { PageResource } from "./page-resource.ts";

/** Copies and saves what a page shows, also what comes from other origins, which its scripts can't read. */
export class PagePictures {
  /** For pictures in frames, which the page can't look into. */
  lastMenu: ContextMenuDetails | null = null;

  constructor(
    private readonly host: ChromiumHost,
    private readonly page: ChromiumPage,
  ) {}

  async copyAt(x: number, y: number) {
    const { lastMenu } = this;
    const isInMenu = lastMenu?.x === x && lastMenu.y === y;
    const url = isInMenu ? lastMenu.srcURL : await this.run(findPicture, x, y);
    if (typeof url !== "string" || !url) return;
    const [frame] = await this.page.frames();
    // The site must not see what it shows of others.
    await frame?.executeJavaScript(scriptOf(copyPicture, await this.read(url)), true);
  }

  async save(address: string) {
    const url = toPageUrl(address);
    if (await this.run(isOwnAddress, url)) {
      const { name, type, bytes } = (await this.run(readOwn, url)) as OwnFile;
      const path = await this.choosePath(name || url, type);
      if (path) await writeFile(path, bytes);
      return;
    }
    await this.open(url, async (resource) => {
      const path = await this.choosePath(url, resource.type);
      if (path) await resource.saveTo(path);
    });
  }

  /** As the page has got it, unless it lies in a frame of that. */
  private async read(url: string): Promise<string> {
    if (url.startsWith("data:")) return url;
    const { session, id: frameId } = this.page.target;
    const shown = (await session).send("Page.getResourceContent", { frameId, url });
    return shown.then(
      ({ content, base64Encoded }) =>
        base64Encoded ? `data:;base64,${content}` : `data:,${encodeURIComponent(content)}`,
      () => this.open(url, (resource) => resource.toDataURL()),
    );
  }

  private async choosePath(source: string, type: string): Promise<string | undefined> {
    const { dialogs, app } = this.host;
    const defaultPath = join(app.getPath("downloads"), fileNameOf(source, type));
    return (await dialogs.save(this.page.place.window, { defaultPath })).filePath;
  }

  private async open<Result>(url: string, use: (resource: PageResource) => Promise<Result>) {
    const { target } = this.page;
    const resource = await PageResource.open(await target.session, target.id, url);
    return use(resource).finally(() => resource.close());
  }

  private run<Args extends unknown[]>(run: (...args: Args) => unknown, ...args: Args) {
    return this.page.executeJavaScript(scriptOf(run, ...args), true);
  }
}

function findPicture(x: number, y: number) {
  const image = document.elementsFromPoint(x, y).find((one) => one instanceof HTMLImageElement);
  return (image as HTMLImageElement | undefined)?.currentSrc;
}

function isOwnAddress(url: string) {
  return url.startsWith("data:") || new URL(url).origin === location.origin;
}

interface OwnFile {
  /** As the page calls the picture; empty when it says nothing. */
  name: string;
  type: string;
  bytes: Uint8Array;
}

async function readOwn(url: string): Promise<OwnFile> {
  const response = await fetch(url);
  if (!response.ok) throw new Error(`${url}: ${response.status}`);
  const blob = await response.blob();
  const image = Array.from(document.images).find(({ currentSrc }) => currentSrc === url);
  const bytes = new Uint8Array(await blob.arrayBuffer());
  return { name: image?.alt ?? "", type: blob.type, bytes };
}

/** The last word of an address or a name. One without an ending gets that of its type. */
function fileNameOf(source: string, type: string): string {
  const isUnnamed = /^(blob|data):/.test(source);
  const path = URL.canParse(source) ? new URL(source).pathname : source;
  const last = isUnnamed ? "" : path.split("/").findLast(Boolean);
  const name = (decode(last ?? "") || "image").replace(/[/\\\0]/g, "-");
  const ending = /^\w+\/([a-z\d]+)/.exec(type)?.[1]?.replace("jpeg", "jpg");
  return /\.\w{1,5}$/.test(name) || !ending ? name : `${name}.${ending}`;
}

async function copyPicture(dataUrl: string) {
  const [, encoding = "", content = ""] = /^data:[^,]*?(;base64)?,(.*)$/s.exec(dataUrl) ?? [];
  const text = encoding ? atob(content) : "";
  const bytes = Uint8Array.from(text, (letter) => letter.charCodeAt(0));
  const drawing = new Image();
  // This needs no leave of the page, but knows no drawings.
  const picture = await createImageBitmap(new Blob([bytes])).catch(async () => {
    drawing.src = `data:image/svg+xml${encoding},${content}`;
    await drawing.decode();
    return drawing;
  });
  const canvas = new OffscreenCanvas(picture.width, picture.height);
  canvas.getContext("2d")?.drawImage(picture, 0, 0);
  const png = await canvas.convertToBlob({ type: "image/png" });
  await navigator.clipboard.write([new ClipboardItem({ "image/png": png })]);
}

/** Empty for an address with a malformed escape. */
function decode(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return "";
  }
}
