/** One step of a path. Dots are refused: an address with them leads to another route. */
export function pathSegment(value: string): string {
  if (value === "." || value === "..") throw new Error(`"${value}" cannot be part of a path.`);
  return encodeURIComponent(value);
}

/** Where the API has a file of a container. */
export function fsContentPath(spaceId: string, containerId: string, path: string): string {
  const file = path.replace(/^\/+/, "").split("/").map(pathSegment).join("/");
  return `/spaces/${pathSegment(spaceId)}/fs/${pathSegment(containerId)}/${file}`;
}

export function pathWithQuery(
  path: string,
  parameters: Record<string, string | number | boolean>,
): string {
  const pairs = Object.entries(parameters).map(([name, value]) => [name, String(value)]);
  return `${path}?${new URLSearchParams(pairs)}`;
}
