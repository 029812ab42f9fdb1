/**
 * Stands in for a real microphone: `record` arms `hear` and `unplug`, and `release` ends a
 * recording through `unplug`, which hands over the last piece before the promise resolves.
 */
export function fakeMicrophone() {
  const microphone = {
    isOpen: true,
    /** Half a second of sound. */
    hear(_piece: Blob) {},
    /** Ends the recording without anybody having asked. */
    unplug() {},
    readLevel: () => 0.5,
    record(onPiece: (piece: Blob) => void) {
      microphone.hear = onPiece;
      return new Promise<Blob>((resolve) => {
        microphone.unplug = () => {
          // Disarmed first, so a later `release` delivers nothing twice.
          microphone.unplug = () => {};
          const rest = new Blob(["hum"]);
          onPiece(rest);
          resolve(rest);
        };
      });
    },
    release() {
      microphone.isOpen = false;
      microphone.unplug();
    },
  };
  return microphone;
}
