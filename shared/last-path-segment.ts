/**
 * Skips empty pieces, so a trailing slash changes nothing: "a/b/" gives "b".
 */
export function lastPathSegment(path: string): string {
  return path.split("/").findLast(Boolean) ?? "";
}
