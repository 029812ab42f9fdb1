import { readFile } from "node:fs/promises";
import { join, sep } from "node:path";
import { getMimeType } from "hono/utils/mime";
import type { SchemePrivileges, SchemeRequest } from "#platform/desktop/contract.ts";
import { attempt } from "#shared/attempt.ts";
import { DESKTOP_SHELL_HOST, DESKTOP_SHELL_SCHEME } from "../windows/loading/shell-page-url.ts";

const privileges = { standard: true, secure: true, fetch: true, stream: true };

export const PRIVILEGED_SCHEMES: SchemePrivileges[] = [
  { scheme: DESKTOP_SHELL_SCHEME, ...privileges },
  { scheme: "tovane-local", ...privileges, bypassCSP: true },
  // It serves the user's own HTML, which stays under its policy.
  { scheme: "tovane-mount", ...privileges },
];

/** Answers the requests of a packaged build's pages with the files of a folder. */
export function servePageFolder(folder: string) {
  return async ({ url }: Pick<SchemeRequest, "url">): Promise<Response> => {
    const file = attempt(() => fileFor(new URL(url), folder));
    const content = file && (await readFile(file).catch(() => null));
    if (!content) return new Response(null, { status: 404 });
    const type = getMimeType(file) ?? "application/octet-stream";
    return new Response(content, { headers: { "Content-Type": type } });
  };
}

function fileFor({ host, pathname }: URL, folder: string): string | null {
  const file = join(folder, pathname === "/" ? "index.html" : decodeURIComponent(pathname));
  return host === DESKTOP_SHELL_HOST && file.startsWith(folder + sep) ? file : null;
}
