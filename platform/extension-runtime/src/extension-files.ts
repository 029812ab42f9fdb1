import { readFile } from "node:fs/promises";
import { join, normalize } from "node:path";
import { unescape as decode } from "node:querystring";
import { typeOfPath } from "../../../shared/types/file-types.ts";
import { matchGlob, matchPatterns, withoutFragment } from "../../../shared/url/match-pattern.ts";
import type { SchemeRequest } from "../../desktop/contract.ts";
import { localizeStyle } from "./manifest.ts";
import { readPackaged } from "./packaged-file.ts";
import { backgroundHost, type ContextKind, runtimePath } from "./protocol.ts";
import type { RunningExtension } from "./running-extension.ts";

const usualPolicy = "script-src 'self'; object-src 'self';";

/** Of pages that may run what they have been given as text, and so have no rights of the extension. */
const usualSandboxPolicy =
  "sandbox allow-scripts allow-forms allow-popups allow-modals; script-src 'self' 'unsafe-inline' 'unsafe-eval'; child-src 'self'";

/** Scripts for the contexts of extensions, as `bundle.ts` has built them. */
const readOwnScript = (name: string) => readFile(join(import.meta.dirname, "chrome", name), "utf8");

/** With what the context is told of its extension. */
export async function contextScript(extension: RunningExtension, kind: ContextKind) {
  const info = JSON.stringify(extension.infoFor(kind));
  const script = await readOwnScript(kind === "user" ? "content.js" : `${kind}.js`);
  return `{ const extensionInfo = ${info};\n${script}\n}`;
}

/** Answers what lies at an address of an extension. Sites get only what its manifest lets them have. */
export async function serveExtension(
  extension: RunningExtension,
  { url, askerUrl, isDocument, isFramed }: SchemeRequest,
): Promise<Response> {
  const { pathname, searchParams } = new URL(url);
  const isOpened = isDocument && !isFramed;
  if (!isOpened && !mayShow(extension, url, askerUrl)) return missing();
  if (pathname.startsWith(runtimePath)) {
    const name = pathname.slice(runtimePath.length);
    return answer(await ownFile(extension, name), name, extension);
  }
  if (searchParams.has("runtime-worker")) {
    return answer(workerStart(extension, pathname), "worker.js", extension);
  }
  const name = nameOf(url);
  const content = await readPackaged(extension.source.folder, name).catch(() => null);
  if (!content) return missing();
  const type = typeOfPath(name);
  if (type === "text/css")
    return answer(localizeStyle(content.toString(), extension), name, extension);
  if (!isDocument || type !== "text/html") return answer(content, name, extension);
  const sandboxed = extension.source.manifest.sandbox?.pages ?? [];
  if (isAmong(name, sandboxed)) return answer(content, name, extension, sandboxPolicyOf(extension));
  return answer(withApi(content.toString()), name, extension);
}

/** By which the file is found. Written in another way, an address could pass for that of another file. */
const nameOf = (url: string) => normalize(decode(new URL(url).pathname));

const missing = () => new Response(null, { status: 404 });

function answer(
  content: string | Buffer,
  name: string,
  { source }: RunningExtension,
  policy = source.manifest.content_security_policy?.extension_pages ?? usualPolicy,
) {
  return new Response(content as BodyInit, {
    headers: {
      "Content-Type": typeOfPath(name) ?? "application/octet-stream",
      "Content-Security-Policy": policy,
      "Access-Control-Allow-Origin": "*",
      "Cross-Origin-Resource-Policy": "cross-origin",
    },
  });
}

/** Whether what lies there is for whoever asks. */
export function mayShow(extension: RunningExtension, url: string, askerUrl: string): boolean {
  const ownHosts = [extension.id, backgroundHost];
  if (ownHosts.some((host) => askerUrl.startsWith(`chrome-extension://${host}/`))) return true;
  const name = nameOf(url);
  // A site could start the worker a second time.
  return !name.startsWith(runtimePath) && isAmong(name, filesFor(extension, askerUrl));
}

const isAmong = (name: string, globs: string[]) =>
  globs.some((glob) => matchGlob(glob.replace(/^\/?/, "/")).test(name));

/** One that leaves them the extension's own origin doesn't hold. */
function sandboxPolicyOf({ source }: RunningExtension): string {
  const { sandbox: policy = "" } = source.manifest.content_security_policy ?? {};
  const isSandbox = /(^|;)[ \t]*sandbox([ \t;]|$)/i.test(policy);
  return isSandbox && !/allow-same-origin/i.test(policy) ? policy : usualSandboxPolicy;
}

/** Whether pages there may have any of its files. */
export const hasFilesFor = (extension: RunningExtension, siteUrl: string) =>
  filesFor(extension, siteUrl).length > 0;

function filesFor({ source, sites }: RunningExtension, siteUrl: string): string[] {
  const { web_accessible_resources: entries = [] } = source.manifest;
  if (entries.length === 0 || sites.isClosed(siteUrl)) return [];
  return entries.flatMap(({ resources, matches = [] }) =>
    matchPatterns(matches).test(withoutFragment(siteUrl)) ? resources : [],
  );
}

async function ownFile(extension: RunningExtension, name: string): Promise<string> {
  const { service_worker = "", type = "classic" } = extension.source.manifest.background ?? {};
  switch (name) {
    case "background.html": {
      const worker = `${new URL(service_worker, extension.baseUrl).href}?runtime-worker`;
      return `<!doctype html><html data-worker="${encodeURI(worker)}" data-type="${type}"><script src="background.js"></script>`;
    }
    case "background.js":
      return readOwnScript(name);
    case "page.js":
    case "worker.js":
      return contextScript(extension, name === "page.js" ? "page" : "worker");
  }
  return "";
}

/** Stands in the worker's own place, so that it finds its files. */
function workerStart({ source }: RunningExtension, path: string): string {
  const scripts = [`${runtimePath}worker.js`, path].map((script) => JSON.stringify(script));
  if (source.manifest.background?.type !== "module") return `importScripts(${scripts.join()})`;
  return scripts.map((script) => `import ${script};`).join("\n");
}

/** Its scripts find `chrome` there. */
function withApi(html: string): string {
  const script = `<script src="${runtimePath}page.js"></script>`;
  const start =
    /^\uFEFF?\s*(<!doctype[^>]*>)?(\s|<!--.*?-->)*(<html[^>]*>)?(\s|<!--.*?-->)*(<head[^>]*>)?/is;
  return html.replace(start, (begin) => begin + script);
}
