import type { BridgeListener, BridgeTransport } from "#platform/desktop/contract.ts";

/** The shell's answer is trusted to be what the bridge's types promise. */
export function request<Answer>(
  transport: BridgeTransport,
  channel: string,
  ...values: unknown[]
): Promise<Answer> {
  return transport.request(channel, ...values) as Promise<Answer>;
}

/** The callback gets the payload alone. Answers what ends this one subscription. */
export function subscribe<Payload>(
  transport: BridgeTransport,
  channel: string,
  callback: (payload: Payload) => void,
  mapPayload = (_event: unknown, payload: unknown) => payload as Payload,
): () => void {
  const handler: BridgeListener = (event, payload) => callback(mapPayload(event, payload));
  transport.listen(channel, handler);
  return () => transport.stopListening(channel, handler);
}

export function subscribeSignal(
  transport: BridgeTransport,
  channel: string,
  callback: () => void,
): () => void {
  return subscribe(transport, channel, () => callback());
}
