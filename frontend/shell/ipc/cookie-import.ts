import type { StoredCookie } from "#platform/desktop/contract.ts";
import type { CookieImportResult, ImportedCookie } from "#shared/types/other-browsers.ts";
import { parseUrl } from "#shared/url/own-addresses.ts";
import type { Shell } from "../shell.ts";

/** Stores what another browser of this device had in its cookies. A site that knows its visitor here goes on so. */
export function registerCookieImportIpc({ calls, host: { sessions } }: Shell) {
  calls.handle<{ partition?: string; cookies?: unknown }>(
    "browserImport:importCookies",
    async (_, request): Promise<CookieImportResult> => {
      const { partition, cookies } = request ?? {};
      const session = partition ? sessions.fromPartition(partition) : sessions.default;
      const given: ImportedCookie[] = Array.isArray(cookies) ? cookies : [];
      const known = new Set((await session.cookies.list()).map(keyOf));
      let imported = 0;
      for (const { url, name, value = "", path = "/", sameSite, ...rest } of given) {
        if (!url || !name) continue;
        const host = rest.domain ?? parseUrl(url)?.hostname ?? "";
        if (known.has(keyOf({ name, domain: host, path }))) continue;
        const { domain, secure = false, httpOnly = false, expirationDate } = rest;
        const cookie = { url, name, value, path, domain, secure, httpOnly, expirationDate };
        const isKnown = sameSite !== "unspecified";
        await session.cookies.set({ ...cookie, sameSite: isKnown ? sameSite : undefined }).then(
          () => imported++,
          () => {},
        );
      }
      return { imported, skipped: given.length - imported };
    },
  );
}

function keyOf({ name, domain, path }: StoredCookie): string {
  return `${domain}${path} ${name}`;
}
