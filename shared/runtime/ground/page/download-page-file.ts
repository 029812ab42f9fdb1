const urlPattern = /^(blob:|data:|https?:|file:|tovane-local:)/;

/** The service may take so long to begin with a file. */
const frameMs = 60_000;

/** Saves text, or what a URL holds, through the browser's own download. */
export function downloadPageFile(
  fileName: string,
  data: string,
  contentType = "text/plain",
  onFailure?: () => void,
) {
  if (!data) return;
  const isUrl = urlPattern.test(data);
  if (/^https?:/.test(data) && new URL(data).origin !== location.origin) {
    return downloadInFrame(data, onFailure);
  }
  const link = document.createElement("a");
  link.href = isUrl ? data : URL.createObjectURL(new Blob([data], { type: contentType }));
  link.download = fileName;
  link.click();
  if (!isUrl) URL.revokeObjectURL(link.href);
}

/**
 * A link to another origin leads the page there unless that answers with a download, so an error would
 * take the place of the program. In a frame it only tells that the download has failed.
 */
function downloadInFrame(url: string, onFailure?: () => void) {
  const frame = document.createElement("iframe");
  frame.hidden = true;
  frame.src = url;
  frame.onload = () => onFailure?.();
  document.body.append(frame);
  setTimeout(() => frame.remove(), frameMs);
}
