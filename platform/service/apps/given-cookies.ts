import type { Context } from "hono";

/**
 * All cookies of a name, where browsers send several: the page of another app can set one for the whole domain, and no
 * order tells which is ours.
 */
export function givenCookies(c: Context, name: string): string[] {
  const cookies = c.req.header("Cookie")?.split(";") ?? [];
  const start = `${name}=`;
  return cookies
    .map((cookie) => cookie.trim())
    .filter((cookie) => cookie.startsWith(start))
    .map((cookie) => cookie.slice(start.length));
}
