/** All else of the address stays as it was written: an app may read it so. */
export function withoutParam(address: string, name: string): string {
  const [place, ...queries] = address.split("?");
  const parts = queries.join("?").split("&");
  const kept = parts.filter((part) => !new URLSearchParams(part).has(name));
  return kept.length === parts.length ? address : `${place}?${kept.join("&")}`;
}
