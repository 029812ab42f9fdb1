const urlPattern = /^(blob:|data:|https?:|file:|tovane-local:)/;

/** Saves text, or what a URL holds, through the browser's own download. */
export function downloadPageFile(fileName: string, data: string, contentType = "text/plain") {
  if (!data) return;
  const isUrl = urlPattern.test(data);
  const link = document.createElement("a");
  link.href = isUrl ? data : URL.createObjectURL(new Blob([data], { type: contentType }));
  link.download = fileName;
  link.click();
  if (!isUrl) URL.revokeObjectURL(link.href);
}
