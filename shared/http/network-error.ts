/** Whether a request never reached the server. */
export function isNetworkError(error: unknown): boolean {
  return error instanceof TypeError && isNetworkErrorText(error.message);
}

/** Each browser words it in its own way. */
export function isNetworkErrorText(text: string): boolean {
  return text === "Failed to fetch" || text === "Load failed" || text.includes("NetworkError");
}
