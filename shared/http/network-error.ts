/** Whether a request never reached the server. */
export function isNetworkError(error: unknown): boolean {
  return error instanceof TypeError && isNetworkErrorText(error.message);
}

/** Each browser words it in its own way. The last of these is about an answer that breaks off. */
export function isNetworkErrorText(text: string): boolean {
  const isWhole = ["Failed to fetch", "Load failed", "network error"].includes(text);
  return isWhole || text.includes("NetworkError");
}
