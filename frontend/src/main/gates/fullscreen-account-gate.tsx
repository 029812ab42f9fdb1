/*
 * Covers the shell with the account page, whose code comes by a dynamic import. If that fails
 * during a session, the gate hides itself and a toast tells of it; without a session the handler
 * returns false and changes nothing.
 */
import { t } from "@lingui/core/macro";
import { onDemand } from "../../components/on-demand.tsx";
import { runtime } from "../../runtime.ts";
import { BlockingGate } from "./blocking-gate.tsx";

const AccountGatePage = onDemand(
  async () => (await import("../account-gate/account-gate-page.tsx")).AccountGatePage,
  stayInSession,
);

export function FullscreenAccountGate({ visible }: { visible: boolean }) {
  return (
    <BlockingGate visible={visible} source="fullscreen-gate" fadeMs={180} center={false}>
      <AccountGatePage />
    </BlockingGate>
  );
}

/** Without a network a session goes on working; an error screen would end that. */
function stayInSession(): boolean {
  if (!runtime.session.hasActiveSession) return false;
  runtime.accountGate.hide();
  runtime.toast.error(t`Couldn't load your accounts`);
  return true;
}
