/** Whether a request never reached the server; each browser words that in its own way. */
export function isNetworkError(error: unknown): boolean {
  if (!(error instanceof TypeError)) return false;
  const { message } = error;
  return (
    message === "Failed to fetch" || message === "Load failed" || message.includes("NetworkError")
  );
}
