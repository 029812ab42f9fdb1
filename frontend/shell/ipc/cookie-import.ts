import type { CookieImportResult, ImportedCookie } from "#shared/types/other-browsers.ts";
import type { Shell } from "../shell.ts";

/** Stores what another browser of this device had in its cookies. */
export function registerCookieImportIpc({ calls, host: { sessions } }: Shell) {
  calls.handle<{ partition?: string; cookies?: unknown }>(
    "browserImport:importCookies",
    async (_, request): Promise<CookieImportResult> => {
      const { partition, cookies } = request ?? {};
      const session = partition ? sessions.fromPartition(partition) : sessions.default;
      const given: ImportedCookie[] = Array.isArray(cookies) ? cookies : [];
      let imported = 0;
      for (const { url, name, value = "", path = "/", sameSite, ...rest } of given) {
        if (!url || !name) continue;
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
