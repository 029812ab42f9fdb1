import { isNetworkError } from "../../../http/network-error.ts";

/** Long enough for a connection that breaks off; without a network the user soon reads so. */
const pausesMs = [200, 800, 2000];

/**
 * For a request that changes something. Without an answer nobody knows whether it did, so it is sent again; by its
 * key the service makes the change only once. Fails when no answer comes in the end.
 */
export async function sendUntilAnswered(
  send: (options: { headers: Record<string, string> }) => Promise<Response>,
): Promise<Response> {
  const options = { headers: { "Idempotency-Key": crypto.randomUUID() } };
  for (const pause of pausesMs) {
    try {
      return await send(options);
    } catch (error) {
      if (!isNetworkError(error)) throw error;
      await new Promise((resolve) => setTimeout(resolve, pause));
    }
  }
  return send(options);
}
