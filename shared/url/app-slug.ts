// The slug of an app is its name among the hosts of the service's domain for apps.

const maxLength = 50;

const services = ["api", "web", "site", "sync", "tunnel", "download", "install", "docs", "m"];
const environments = ["dev", "local", "dev-ci"];

/** They lead to the service, or will. */
const reservedSlugs = new Set([
  ...services,
  ...environments,
  ...services.flatMap((service) =>
    environments.flatMap((name) => [`${service}-${name}`, `${name}-${service}`]),
  ),
]);

const slugPattern = /^[a-z0-9]([a-z0-9-]{0,48}[a-z0-9])?$/;
const reservedStartPattern = /^(tovane|dev-tovane|local-tovane|fh)-/;

export function slugifyAppName(name: string): string {
  return typedAppSlug(name).replace(/-$/, "");
}

/** While a slug is being typed, a hyphen at its end may get its second word yet. */
export function typedAppSlug(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-/, "")
    .slice(0, maxLength);
}

export function isValidAppSlug(slug: string): boolean {
  return slugPattern.test(slug);
}

export function isReservedAppSlug(slug: string): boolean {
  return reservedSlugs.has(slug) || reservedStartPattern.test(slug);
}
