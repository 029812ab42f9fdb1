import { toError } from "#shared/to-error.ts";
import type { DesktopSignInResult } from "#shared/types/sign-in.ts";
import { openWithoutTabs } from "../links/page-without-tabs.ts";
import type { Shell } from "../shell.ts";

/**
 * Shows a provider's page, until the signal closes it. Answers only when it was left without an answer, or never showed.
 */
export async function openDesktopSignInStart(
  { host, menuLabels }: Pick<Shell, "host" | "menuLabels">,
  url: string,
  signal: AbortSignal,
): Promise<DesktopSignInResult> {
  try {
    const window = await openWithoutTabs(host, url, { title: menuLabels.of("signIn"), signal });
    // Nobody tells when a tab of another browser is closed.
    await new Promise<void>((resolve) => window?.on("closed", resolve));
    return { ok: false, cancelled: true };
  } catch (error) {
    return { ok: false, error: toError(error).message };
  }
}
