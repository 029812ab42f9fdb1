import type { ReactNode } from "react";
import styled from "styled-components";
import { ButtonPopoverContent } from "../../components/popover/button-popover.tsx";

const Panel = styled(ButtonPopoverContent)`
  width: min(460px, 100vw - 32px);
  max-height: min(360px, var(--radix-popover-content-available-height));
  overflow-y: auto;
`;

/** The list that a button in the footer of a reply opens. It stands inside a `ButtonPopover`. */
export function FooterPopover({ label, children }: { label: string; children: ReactNode }) {
  return (
    <Panel
      aria-label={label}
      side="top"
      align="start"
      sideOffset={12}
      collisionPadding={12}
      onOpenAutoFocus={focusPanel}
    >
      {children}
    </Panel>
  );
}

/** Its first button may be "Undo", which a second press of the key that opened it must not reach. */
function focusPanel(event: Event) {
  event.preventDefault();
  (event.target as HTMLElement).focus({ preventScroll: true });
}
