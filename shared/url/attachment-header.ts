/** The "Content-Disposition" by which a browser saves a file under its name. */
export function attachmentNamed(path: string): string {
  const name = path.slice(path.lastIndexOf("/") + 1);
  const escaped = encodeURIComponent(name).replace(/['()*]/g, (sign) => {
    return `%${sign.charCodeAt(0).toString(16)}`;
  });
  return `attachment; filename*=UTF-8''${escaped}`;
}
