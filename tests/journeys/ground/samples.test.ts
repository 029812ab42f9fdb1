/*
 * Loads sample files from a second host name inside a real page and checks that they work there
 * and stay apart from the page. The script adds a frame, a video and two pictures, waits for a
 * sign of success from each, and hands plain values back for one comparison.
 */
import { journey } from "../journey.ts";

journey(
  "the samples play in a page, and a frame of them has another origin",
  async ({ page, expect }) => {
    await page.goto("/dev/inbox");
    const seen = await page.evaluate(async () => {
      const origin = `http://samples.localhost:${location.port}`;
      const show = <Tag extends "img" | "video" | "iframe">(tag: Tag, path: string) => {
        const src = `${origin}/samples/${path}`;
        return document.body.appendChild(Object.assign(document.createElement(tag), { src }));
      };
      // An error rejects the promise, so a broken file ends the journey at once instead of leaving
      // it waiting.
      const next = (target: EventTarget, name: string) =>
        new Promise<Event>((resolve, reject) => {
          target.addEventListener(name, resolve);
          target.addEventListener("error", reject);
        });

      const frame = show("iframe", 'result.html?height="</script>"');
      const video = show("video", "clip.webm");
      const pictures = [show("img", "photo.jpg"), show("img", "slow.png?ms=200")];
      const [message] = await Promise.all([
        next(window, "message"),
        next(video, "loadeddata"),
        ...pictures.map((picture) => picture.decode()),
      ]);
      // A frame of another origin gives null here, which is how the separation is measured.
      return {
        data: (message as MessageEvent).data,
        isReachable: frame.contentDocument !== null,
        seconds: video.duration,
      };
    });
    expect(seen).toEqual({
      data: { __tovane_height: "</script>" },
      isReachable: false,
      seconds: 12,
    });
  },
);
