/*
 * Decides whether a change between two snapshots deserves a tone, and plays it. The decision is a
 * pure function of the recording flags and the new mode; the playing shares one AudioContext, made
 * at first use and suspended after a tone has ended.
 */
import type { AmbientSnapshot } from "#shared/types/ambient.ts";

type Hearing = Pick<AmbientSnapshot, "mode" | "recording">;
type Earcon = "start" | "end";

/** Whoever speaks may be looking elsewhere. To leave without a request is silent. */
export function earconForTransition(before: Hearing, now: Hearing): Earcon | null {
  if (before.recording === now.recording) return null;
  if (now.recording) return "start";
  return now.mode === "idle" ? null : "end";
}

const tones = {
  start: { from: 520, to: 840, seconds: 0.1 },
  end: { from: 840, to: 480, seconds: 0.13 },
};
/**
 * An exponential ramp can't start from or reach zero, so this small gain takes its place.
 */
const silence = 0.0001;
const volume = 0.05;
const attackSeconds = 0.012;
const tailSeconds = 0.03;

let context: AudioContext | undefined;

export async function playEarcon(earcon: Earcon) {
  const { from, to, seconds } = tones[earcon];
  try {
    context ??= new AudioContext();
    // The clock of a suspended context stands still, so currentTime is read only after it has
    // resumed.
    if (context.state === "suspended") await context.resume();
    const start = context.currentTime;
    const oscillator = new OscillatorNode(context, { frequency: from });
    const gain = new GainNode(context, { gain: silence });
    oscillator.frequency.setValueAtTime(from, start);
    oscillator.frequency.exponentialRampToValueAtTime(to, start + seconds);
    gain.gain.setValueAtTime(silence, start);
    gain.gain.exponentialRampToValueAtTime(volume, start + attackSeconds);
    gain.gain.exponentialRampToValueAtTime(silence, start + seconds);
    oscillator.connect(gain).connect(context.destination);
    // It would go on playing silence.
    oscillator.onended = () => void context?.suspend();
    oscillator.start(start);
    // The oscillator outlasts the fade by the tail, so that it stops when the gain is already
    // down.
    oscillator.stop(start + seconds + tailSeconds);
  } catch {
    // Without sound, the window still shows it.
  }
}
