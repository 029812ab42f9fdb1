import { z } from "zod";
import { singleTool } from "./tool.ts";

export const wait = singleTool("wait", {
  about: "Pauses before the next step.",
  input: { seconds: z.number().min(0).max(600) },
  async run({ seconds }, { service, signal }) {
    await new Promise<void>((resolve) => {
      const cancel = service.clock.after(seconds * 1000, resolve);
      signal.addEventListener("abort", () => {
        cancel();
        resolve();
      });
    });
    return `${seconds} seconds have passed.`;
  },
});
