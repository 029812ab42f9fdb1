import { parseRecord } from "../../../json.ts";

const encoder = new TextEncoder();
const decoder = new TextDecoder();

/** Frames come in runs of one channel, and encoding its name costs five times as much as the rest. */
let lastChannel = { channel: "", name: new Uint8Array() };

export type MuxMessage = Record<string, unknown>;

export function encodeMuxJsonFrame(channel: string, message: object): string {
  return JSON.stringify({ ch: channel, ...message });
}

export function decodeMuxJsonFrame(text: string): (MuxMessage & { ch: string }) | null {
  const frame = parseRecord(text);
  return typeof frame?.ch === "string" ? (frame as MuxMessage & { ch: string }) : null;
}

/**
 * One byte for the length of the channel's name, the name, and the payload. The frame is written into
 * `room` where it fits, and lasts only until that is used again.
 */
export function encodeMuxBinaryFrame(
  channel: string,
  payload: Uint8Array,
  room?: Uint8Array<ArrayBuffer>,
): Uint8Array<ArrayBuffer> {
  if (channel !== lastChannel.channel) lastChannel = { channel, name: encoder.encode(channel) };
  const { name } = lastChannel;
  if (name.length > 255) throw new Error("Channel name too long (max 255 bytes)");
  const length = 1 + name.length + payload.length;
  const frame = room && length <= room.length ? room.subarray(0, length) : new Uint8Array(length);
  frame[0] = name.length;
  frame.set(name, 1);
  frame.set(payload, 1 + name.length);
  return frame;
}

export function decodeMuxBinaryFrame(
  frame: Uint8Array,
): { channel: string; payload: Uint8Array } | null {
  const payloadStart = 1 + (frame[0] ?? 0);
  if (frame.length < payloadStart) return null;
  return {
    channel: decoder.decode(frame.subarray(1, payloadStart)),
    payload: frame.subarray(payloadStart),
  };
}
