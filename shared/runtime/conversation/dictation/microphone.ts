/** A microphone that is open, for one recording. */
export interface Microphone {
  /** How loud it is just now, from 0 to 1. */
  readLevel(): number;
  /**
   * Begins to record. The sound comes at `release`, or when the device goes away, and before that already piece by
   * piece.
   */
  record(onPiece: (piece: Blob) => void): Promise<Blob>;
  release(): void;
}

const soundType = "audio/webm";
const silence = 128;

/** Plenty for speech. At a browser's own rate, which suits music, half an hour is too large for most models. */
const audioBitsPerSecond = 32_000;

/** As much can be lost with the page. */
const pieceMs = 500;

export async function openMicrophone(): Promise<Microphone> {
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
  const stopTracks = () => {
    for (const track of stream.getTracks()) track.stop();
  };
  try {
    const meter = connectMeter(stream);
    let recorder: MediaRecorder | undefined;
    return {
      readLevel: meter.readLevel,
      record(onPiece) {
        recorder = new MediaRecorder(stream, { mimeType: soundType, audioBitsPerSecond });
        recorder.start(pieceMs);
        return soundOf(recorder, onPiece);
      },
      release() {
        if (recorder?.state === "recording") recorder.stop();
        stopTracks();
        meter.close();
      },
    };
  } catch (error) {
    stopTracks();
    throw error;
  }
}

/** The peak of a waveform of unsigned bytes. */
export function levelOf(samples: Uint8Array): number {
  return samples.reduce((peak, sample) => Math.max(peak, Math.abs(sample - silence)), 0) / silence;
}

function connectMeter(stream: MediaStream) {
  const context = new AudioContext();
  // Not awaited: where the browser wants a gesture first, it never settles.
  if (context.state === "suspended") context.resume().catch(() => {});
  const analyser = new AnalyserNode(context, {
    fftSize: 256,
    smoothingTimeConstant: 0.5,
    minDecibels: -90,
    maxDecibels: -10,
  });
  // The graph runs only when it reaches the output, where nothing is to be heard.
  const sink = new GainNode(context, { gain: 0 });
  const source = context.createMediaStreamSource(stream);
  source.connect(analyser).connect(sink).connect(context.destination);
  const samples = new Uint8Array(analyser.frequencyBinCount);
  return {
    readLevel() {
      analyser.getByteTimeDomainData(samples);
      return levelOf(samples);
    },
    close() {
      source.disconnect();
      context.close().catch(() => {});
    },
  };
}

function soundOf(recorder: MediaRecorder, onPiece: (piece: Blob) => void): Promise<Blob> {
  const pieces: Blob[] = [];
  recorder.ondataavailable = ({ data }) => {
    pieces.push(data);
    onPiece(data);
  };
  return new Promise((resolve) => {
    recorder.onstop = () => resolve(new Blob(pieces, { type: soundType }));
  });
}
