export function fakeMicrophone() {
  const microphone = {
    isOpen: true,
    /** Ends the recording without anybody having asked. */
    unplug() {},
    readLevel: () => 0.5,
    record: () =>
      new Promise<Blob>((resolve) => {
        microphone.unplug = () => resolve(new Blob(["hum"]));
      }),
    release() {
      microphone.isOpen = false;
      microphone.unplug();
    },
  };
  return microphone;
}
