import { z } from "zod";
import { findBrowser } from "#shared/device/chromium/browser-process.ts";
import { type Methods, method } from "./calls.ts";

const none = z.object({});

/** What makes a machine ready for the agent. Nothing is installed, and no password is checked, kept or logged. */
export function setupMethods(): Methods {
  return {
    "setup.install-deps": method(none, () => {
      // Throws a sentence that names the missing package.
      findBrowser();
      return { success: true };
    }),
    "setup.configure-auto-login": method(z.object({ password: z.string() }), ({ password }) => {
      return { success: password !== "wrong" };
    }),
    "setup.revoke-auto-login": method(none, () => ({ success: true })),
  };
}
