/*
 * Draws the row of icon buttons at the foot of the sidebar. The parent owns the choice of tab: it
 * hands in the active one and gets the clicked id back, so the marked button changes only when a
 * new value comes in. The account menu and the developer button follow the tabs, the first only
 * for a logged-in user and the second only in builds other than prod. The bar observes the
 * session, so a login or logout redraws it.
 */
import { t } from "@lingui/core/macro";
import { ChatsCircleIcon } from "@phosphor-icons/react/ChatsCircle";
import { FolderIcon } from "@phosphor-icons/react/Folder";
import { HouseIcon } from "@phosphor-icons/react/House";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { APP_ENV } from "#shared/build-settings/build-settings.ts";
import type { SidebarTab } from "#shared/runtime/workspace/sidebar/sidebar-tabs.ts";
import { sidebarPillGutter } from "../../../components/tokens/sidebar-metrics.ts";
import { spacing } from "../../../components/tokens/sizes.ts";
import { OverlayTooltip } from "../../../components/tooltip/overlay-tooltip.tsx";
import { runtime } from "../../../runtime.ts";
import { AccountMenu } from "../account-menu.tsx";
import { NavButton } from "../nav-button.ts";
import { DeveloperButton } from "./developer-button.tsx";

/**
 * The fade hangs 8px above the bar, over the last rows of the list, so it has to let clicks
 * through to them.
 */
const Bar = styled.nav`
  position: relative;
  display: flex;
  flex: none;
  align-items: center;
  gap: ${spacing.xs}px;
  height: 60px;
  /* A tab without a list is only as high as its text. */
  margin-top: auto;
  padding: 0 ${sidebarPillGutter}px;
  -webkit-app-region: no-drag;

  /* The list above fades into the bar. A mask on the list would be applied anew in every frame. */
  &::before {
    content: "";
    position: absolute;
    inset: -8px 0 100%;
    background: linear-gradient(transparent, var(--bg-sidebar));
    pointer-events: none;
  }
`;

interface SidebarNavProps {
  active: SidebarTab;
  onSelect(tab: SidebarTab): void;
}

export const SidebarNav = observer(function SidebarNav({ active, onSelect }: SidebarNavProps) {
  // Made at each render, since the labels are translated for the language of that moment. The
  // const assertion keeps each id a literal, so that onSelect takes it as a SidebarTab.
  const tabs = [
    { id: "home", label: t`Home`, Icon: HouseIcon },
    { id: "chats", label: t`Chats`, Icon: ChatsCircleIcon },
    { id: "drive", label: t`Drive`, Icon: FolderIcon },
  ] as const;
  return (
    <Bar aria-label={t`Sidebar navigation`}>
      {tabs.map(({ id, label, Icon }) => (
        <OverlayTooltip key={id} text={label}>
          <NavButton
            aria-label={label}
            aria-current={id === active ? "page" : undefined}
            onClick={() => onSelect(id)}
          >
            <Icon size={24} weight={id === active ? "fill" : "regular"} />
          </NavButton>
        </OverlayTooltip>
      ))}
      {runtime.session.isLoggedInAsUser && <AccountMenu navIcon />}
      {APP_ENV !== "prod" && <DeveloperButton />}
    </Bar>
  );
});
