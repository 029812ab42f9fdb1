import { hasRoom } from "#shared/device/has-room.ts";

const lookMs = 1000;

export function refuseFullDisk(folder: string) {
  if (!hasRoom(folder)) throw new Error(`The disk that has ${folder} is full.`);
}

/** For what Chromium does with a folder: without room on the disk it waits, and tells nobody. */
export async function whileThereIsRoom(folder: string, work: Promise<void>): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const whenFull = new Promise<void>((resolve) => {
    timer = setInterval(() => hasRoom(folder) || resolve(), lookMs);
  });
  try {
    await Promise.race([work, whenFull]);
  } finally {
    clearInterval(timer);
    refuseFullDisk(folder);
  }
}
