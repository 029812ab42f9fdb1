import { AccountGatePage } from "../account-gate/account-gate-page.tsx";
import { BlockingGate } from "./blocking-gate.tsx";

export function FullscreenAccountGate({ visible }: { visible: boolean }) {
  return (
    <BlockingGate visible={visible} source="fullscreen-gate" fadeMs={180} center={false}>
      <AccountGatePage />
    </BlockingGate>
  );
}
