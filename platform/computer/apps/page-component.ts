import { askForCaret } from "#shared/file-host-bridge/ask-for-caret.ts";
import { caretMessage, caretWish } from "#shared/file-host-bridge/preview-messages.ts";
import { refuseDrops } from "#shared/file-host-bridge/refuse-drops.ts";
import { tellOfCaret } from "#shared/file-host-bridge/tell-of-caret.ts";
import { previewNewsPath, programKeyMessage, programKeys } from "#shared/types/app-preview.ts";
import { mimeForPath } from "#shared/types/file-types.ts";
import type { Build } from "./build.ts";
import { type Component, type ComponentParts, tellCrash, tellState } from "./component.ts";

interface PageFile {
  status: number;
  type: string;
  content: Uint8Array;
}

const errorStyle = `<style>
  :root { color-scheme: light dark; background: Canvas; }
  pre { margin: 2rem; white-space: pre-wrap; }
</style>`;

/** The user interface of an app: a page that its files are built into. */
export class PageComponent implements Component {
  /** What open pages are to show. Null until there was one without errors. */
  private shown: Build | null = null;

  constructor(private readonly parts: ComponentParts) {}

  get wanted() {
    return this.parts.wanted;
  }

  async build(): Promise<Build> {
    const { log, tell, wanted } = this.parts;
    const { shown } = this;
    const build = await this.parts.build();
    if (build.id === shown?.id) return build;
    if (build.ok) log.add("The page is built.");
    else log.add(build.error.text, "stderr");
    if (!build.ok && !shown) {
      tellCrash(this.parts, build.error.summary);
      return build;
    }
    this.shown = build;
    // Somebody may have its page open from before.
    tell({ type: "app.built", componentId: wanted.id, build: build.id });
    if (!shown) tellState(this.parts, "running");
    return build;
  }

  async close(): Promise<void> {}

  answer(path: string): PageFile {
    // The page's own router knows the others.
    if (isPage(path) && this.shown) return fileNamed("index.html", this.document(this.shown));
    const file = this.shown?.ok && this.shown.files.find(({ name }) => `/${name}` === path);
    if (file) return fileNamed(file.name, file.content);
    return { ...fileNamed("missing.txt", "There is no such file."), status: 404 };
  }

  private document(build: Build): string {
    const names = build.ok ? build.files.map(({ name }) => name) : [];
    const style = names.includes("main.css") && '<link rel="stylesheet" href="/main.css">';
    const script = names.includes("main.js") && '<script type="module" src="/main.js"></script>';
    return [
      "<!doctype html>",
      '<meta charset="utf-8">',
      '<meta name="viewport" content="width=device-width, initial-scale=1">',
      `<title>${escaped(this.wanted.name)}</title>`,
      '<link rel="icon" href="data:,">',
      `<script>(${refuseDrops})()</script>`,
      keyScript,
      this.parts.isReleased ? "" : previewScript(build.id),
      style || "",
      script || "",
      "<body>",
      build.ok ? "" : `${errorStyle}<pre>${escaped(build.error.text)}</pre>`,
    ].join("\n");
  }
}

function isPage(path: string): boolean {
  return !path.slice(path.lastIndexOf("/")).includes(".");
}

/** Leaves the program its keys, in whose tab the page may be shown. */
const keyScript = `<script>
    addEventListener("keydown", (event) => {
      const isCommand = /^Mac/.test(navigator.platform) ? event.metaKey : event.ctrlKey;
      const key = (isCommand ? "mod+" : "") + (event.shiftKey ? "shift+" : "") + event.key?.toLowerCase();
      if (parent === window || event.defaultPrevented || event.altKey) return;
      if (!${JSON.stringify(programKeys)}.includes(key)) return;
      event.preventDefault();
      parent.postMessage({ type: "${programKeyMessage}", key }, "*");
    });
    if (parent !== window) {
      (${askForCaret})("${caretWish}");
      (${tellOfCaret})((hasCaret) => parent.postMessage({ type: "${caretMessage}", hasCaret }, "*"));
    }
  </script>`;

/** Follows the builds, and tells of the first error. */
function previewScript(buildId: string): string {
  return `<script>{
    const follow = () => {
      const news = new EventSource("${previewNewsPath}?build=${buildId}");
      news.onmessage = () => location.reload();
      // A refusal, as of a proxy whose service starts anew, ends it for good.
      news.onerror = () => news.readyState === EventSource.CLOSED && setTimeout(follow, 5000);
    };
    follow();
    const tell = (text) => {
      if (!hasFailed) fetch("${previewNewsPath}?build=${buildId}", { method: "POST", body: text, keepalive: true });
      hasFailed = true;
    };
    let hasFailed = false;
    addEventListener("error", ({ error, message }) => tell(error?.stack ?? message));
    addEventListener("unhandledrejection", ({ reason }) => tell(reason?.stack ?? String(reason)));
  }</script>`;
}

function fileNamed(name: string, content: string | Uint8Array): PageFile {
  const bytes = typeof content === "string" ? Buffer.from(content) : content;
  return { status: 200, type: mimeForPath(name), content: bytes };
}

function escaped(text: string): string {
  return text.replace(/[&<>]/g, (sign) => `&#${sign.charCodeAt(0)};`);
}
