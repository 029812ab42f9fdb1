import type { PageKit } from "./page-kit.ts";

/** Whether a field for a password holds something here. */
export function holdsSecrets({ findAll, isSecret }: PageKit): boolean {
  return findAll("input").some((field) => isSecret(field) && field.value !== "");
}

/** Takes what stands in fields for passwords out of a text, also where an address or a script has written it. */
export function hideSecrets({ findAll, isSecret }: PageKit, text: string): string {
  const values = findAll("input").flatMap((field) => (isSecret(field) && field.value) || []);
  const written = values.flatMap((value) => [
    value,
    encodeURIComponent(value),
    JSON.stringify(value).slice(1, -1),
    btoa(String.fromCharCode(...new TextEncoder().encode(value))),
  ]);
  let shown = text;
  for (const value of written.sort((one, other) => other.length - one.length)) {
    // A short one may be part of any word.
    if (value.length >= 4) shown = shown.replaceAll(value, "•••");
    else if (shown === value) shown = "•••";
    else shown = shown.replaceAll(JSON.stringify(value), '"•••"');
  }
  return shown;
}

/** A page can show what stands in a field for a password. In pictures it is covered. Answers whether there is any. */
export function coverSecrets({ findAll, isSecret }: PageKit, isCovered: boolean): boolean {
  const fields = findAll("input").filter((field) => isSecret(field) && field.type !== "password");
  for (const field of fields as HTMLInputElement[])
    field.style.setProperty("-webkit-text-security", isCovered ? "disc" : "", "important");
  return fields.length > 0;
}
