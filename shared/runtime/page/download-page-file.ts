const urlPattern = /^(blob:|data:|https?:|file:|tovane-local:)/;

/** Saves text, or what a URL holds, through the browser's own download. */
export function downloadPageFile(fileName: string, data: string, contentType = "text/plain"): void {
  if (!data) return;
  if (urlPattern.test(data)) return clickDownload(fileName, data);
  const url = URL.createObjectURL(new Blob([data], { type: contentType }));
  clickDownload(fileName, url);
  URL.revokeObjectURL(url);
}

function clickDownload(fileName: string, url: string): void {
  const link = document.createElement("a");
  link.href = url;
  link.download = fileName;
  link.click();
}
