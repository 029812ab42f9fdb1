import type { StoredCookie } from "#platform/desktop/contract.ts";
import type { CookieImportResult, ImportedCookie } from "#shared/types/other-browsers.ts";
import { parseUrl } from "#shared/url/own-addresses.ts";
import type { Shell } from "../shell.ts";

type Request = { partition?: string; cookies?: unknown } | undefined;

/** Stores what another browser of this device had in its cookies. A site that knows its visitor here goes on so. */
export function registerCookieImportIpc({ calls, host: { sessions } }: Shell) {
  const compare = async ({ partition, cookies }: NonNullable<Request> = {}) => {
    const session = partition ? sessions.fromPartition(partition) : sessions.default;
    const given: ImportedCookie[] = Array.isArray(cookies) ? cookies : [];
    const known = new Set((await session.cookies.list()).map(keyOf));
    const added = given.flatMap((cookie) => {
      const { url, name, path = "/" } = cookie;
      if (!url || !name) return [];
      const domain = cookie.domain ?? parseUrl(url)?.hostname ?? "";
      return known.has(keyOf({ name, domain, path })) ? [] : { ...cookie, url, name, path };
    });
    return { added, count: given.length, store: session.cookies };
  };

  calls.handle<Request>(
    "browserImport:scanCookies",
    async (_, request): Promise<CookieImportResult> => {
      const { added, count } = await compare(request);
      return { imported: added.length, skipped: count - added.length };
    },
  );

  calls.handle<Request>(
    "browserImport:importCookies",
    async (_, request): Promise<CookieImportResult> => {
      const { added, count, store } = await compare(request);
      let imported = 0;
      for (const { url, name, value = "", path, sameSite, ...rest } of added) {
        const { domain, secure = false, httpOnly = false, expirationDate } = rest;
        const cookie = { url, name, value, path, domain, secure, httpOnly, expirationDate };
        const isKnown = sameSite !== "unspecified";
        await store.set({ ...cookie, sameSite: isKnown ? sameSite : undefined }).then(
          () => imported++,
          () => {},
        );
      }
      return { imported, skipped: count - imported };
    },
  );
}

function keyOf({ name, domain, path }: StoredCookie): string {
  return `${domain}${path} ${name}`;
}
