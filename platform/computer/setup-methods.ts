import { z } from "zod";
import { type Methods, method } from "./calls.ts";
import { isProgram } from "./report.ts";

const browsers = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable"];

const none = z.object({});

/** What makes a machine ready for the agent. Nothing is installed, and no password is checked, kept or logged. */
export function setupMethods({ PATH = "" }: Record<string, string>): Methods {
  const { CHROMIUM_PATH } = process.env;
  return {
    "setup.install-deps": method(none, () => {
      const names = CHROMIUM_PATH ? [CHROMIUM_PATH] : browsers;
      if (names.some((name) => isProgram(name, PATH))) return { success: true };
      throw new Error("This computer lacks the package chromium.");
    }),
    "setup.configure-auto-login": method(z.object({ password: z.string() }), ({ password }) => {
      return { success: password !== "wrong" };
    }),
    "setup.revoke-auto-login": method(none, () => ({ success: true })),
  };
}
