import { closeSync, ftruncateSync, openSync, writeSync } from "node:fs";
import { clipWebm } from "#platform/service/samples/media.ts";

/** The elements of a film by their names in the format. */
const ids = {
  segment: "18538067",
  info: "1549a966",
  duration: "4489",
  tracks: "1654ae6b",
  cues: "1c53bb6b",
  cuePoint: "bb",
  cueTime: "b3",
  cueTrackPositions: "b7",
  cueTrack: "f7",
  cueClusterPosition: "f1",
  cluster: "1f43b675",
  timestamp: "e7",
  simpleBlock: "a3",
};

/** Writes a film with one picture a second, all of them alike. The disk has little of its bytes to hold. */
export function writeLargeFilm(path: string, seconds: number, bytesPerSecond: number) {
  const clip = Buffer.from(clipWebm());
  const segment = contentOf(clip, ids.segment);
  const tracks = element(ids.tracks, contentOf(segment, ids.tracks));
  const firstPicture = contentOf(contentOf(segment, ids.cluster), ids.simpleBlock);
  const clusterAt = (second: number) => {
    const time = element(ids.timestamp, number(second * 1000));
    // A decoder skips what follows the picture.
    const block = element(ids.simpleBlock, firstPicture, bytesPerSecond);
    return element(ids.cluster, Buffer.concat([time, block]), bytesPerSecond);
  };
  const clusterLength = clusterAt(0).length + bytesPerSecond;

  const length = Buffer.alloc(8);
  length.writeDoubleBE(seconds * 1000);
  const info = element(ids.info, element(ids.duration, length));
  const cuesBefore = (firstCluster: number) => {
    const points = Array.from({ length: seconds }, (_, second) => {
      const place = number(firstCluster + second * clusterLength);
      const positions = [element(ids.cueTrack, number(1)), element(ids.cueClusterPosition, place)];
      const time = element(ids.cueTime, number(second * 1000));
      return element(
        ids.cuePoint,
        Buffer.concat([time, element(ids.cueTrackPositions, Buffer.concat(positions))]),
      );
    });
    return element(ids.cues, Buffer.concat(points));
  };
  const firstCluster = info.length + tracks.length + cuesBefore(0).length;
  const content = Buffer.concat([info, tracks, cuesBefore(firstCluster)]);
  const start = Buffer.concat([
    clip.subarray(0, clip.indexOf(ids.segment, 0, "hex")),
    element(ids.segment, content, seconds * clusterLength),
  ]);

  const file = openSync(path, "w");
  writeSync(file, start);
  for (let second = 0; second < seconds; second++) {
    writeSync(file, clusterAt(second), 0, null, start.length + second * clusterLength);
  }
  ftruncateSync(file, start.length + seconds * clusterLength);
  closeSync(file);
}

/** `more` bytes of its content are written by nobody, and are zero. */
function element(id: string, content: Buffer, more = 0): Buffer {
  const size = number(content.length + more);
  size[0] = 1;
  return Buffer.concat([Buffer.from(id, "hex"), size, content]);
}

function number(value: number): Buffer {
  const bytes = Buffer.alloc(8);
  bytes.writeBigUInt64BE(BigInt(value));
  return bytes;
}

/** What the first element with this id holds, among those that stand side by side here. */
function contentOf(elements: Buffer, id: string): Buffer {
  for (let at = 0; at < elements.length; ) {
    const sizeAt = at + lengthAt(elements, at);
    const start = sizeAt + lengthAt(elements, sizeAt);
    // The first bit that is set tells only how long the number is.
    const size = BigInt(`0x${elements.toString("hex", sizeAt, start)}`);
    const end = start + Number(size - 2n ** BigInt(7 * (start - sizeAt)));
    if (elements.toString("hex", at, sizeAt) === id) return elements.subarray(start, end);
    at = end;
  }
  throw new Error(`The film has no ${id}`);
}

function lengthAt(bytes: Buffer, at: number): number {
  return Math.clz32(bytes[at] ?? 0) - 23;
}
