/** Whether a request never reached the server. */
export function isNetworkError(error: unknown): boolean {
  return error instanceof TypeError && isNetworkErrorText(error.message);
}

const wholeTexts = [
  "Failed to fetch",
  "Load failed",
  // An answer has broken off.
  "network error",
  "The network connection was lost.",
];

/** Each browser words it in its own way. */
export function isNetworkErrorText(text: string): boolean {
  return wholeTexts.includes(text) || text.includes("NetworkError");
}
