import { t } from "@lingui/core/macro";
import type { AppRuntime } from "../app-runtime.ts";
import { expectOkResponse } from "../ground/api/responses.ts";

/** The question before it, which is answered by typing the address. */
export function accountDeleteConfirmCopy(email: string) {
  const warning = t`This will permanently delete your account, all spaces you're the sole admin of, and all associated data. Spaces with other admins will keep running without you. This cannot be undone.`;
  return {
    title: t`Delete account`,
    description: `${warning}\n\n${t`Type your email to confirm.`}`,
    confirmMatch: email,
    confirmLabel: t`Delete`,
    mismatchMessage: t`Email did not match`,
  };
}

/** Deletes the account of the active user, at the service and on this device. */
export async function deleteAccount({ accountGate, api, session }: AppRuntime): Promise<void> {
  const userId = session.user?.id;
  await expectOkResponse(api.rpc.delete("/account"));
  // The window may have gone over to another account meanwhile.
  if (userId === session.user?.id) await session.logOut();
  // A sign-in with the same address begins another account.
  if (userId) accountGate.removeAccount(userId);
}
