import { siteOf } from "./site-of.ts";

/** Who has last signed in where. Many forms ask for a password alone. */
export class SiteUsers {
  private readonly names = new Map<string, string>();

  note(url: string, name: string | undefined) {
    const key = keyOf(url);
    if (key && name) this.names.set(key, name);
  }

  of(url: string): string | undefined {
    return this.names.get(keyOf(url) ?? "");
  }

  clear() {
    this.names.clear();
  }
}

function keyOf(url: string): string | null {
  const site = siteOf(url);
  return site && `${site.domain}:${site.port}`;
}
