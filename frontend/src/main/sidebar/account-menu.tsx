/*
 * Draws the current space's logo as the button of a menu, either alone or as a navigation button.
 * The entries come from the account gate's space menu, and a chosen one goes to
 * `runAccountMenuEntry`. Logging out is handled here instead, because it asks for confirmation
 * through state of this component.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import styled from "styled-components";
import { LetterTile } from "../../components/avatar/letter-tile.tsx";
import { ChromeIconButton } from "../../components/button/chrome-icon-button.tsx";
import {
  BrowserDropdownMenu,
  BrowserDropdownMenuContent,
  BrowserDropdownMenuTrigger,
} from "../../components/menu/browser-dropdown-menu.tsx";
import {
  BrowserMenuItem,
  BrowserMenuSeparator,
  menuElementsFromEntries,
} from "../../components/menu/menu-elements.tsx";
import { concentricRadius, smoothCorners, tileRadius } from "../../components/tokens/corners.ts";
import { OverlayTooltip } from "../../components/tooltip/overlay-tooltip.tsx";
import { runtime } from "../../runtime.ts";
import { SignOutConfirm } from "../account-gate/sign-out-confirm.tsx";
import { runAccountMenuEntry } from "./account-menu-actions.ts";
import { NavButton } from "./nav-button.ts";

/**
 * Both sizes feed the corners below too: the logo's radius follows from its own size, the
 * outline's from the two together. Change them here and not in the styles.
 */
const logoSize = 20;
const outlineSize = 28;

const Logo = styled(LetterTile)`
  ${smoothCorners(`${tileRadius(logoSize)}px`)}
`;

/** Grey at rest, as the icons beside it are. */
const Outline = styled.span`
  display: grid;
  place-items: center;
  width: ${outlineSize}px;
  height: ${outlineSize}px;
  border: 1px solid var(--border-strong);
  filter: grayscale(1);
  transition: filter 150ms;
  ${smoothCorners(`${concentricRadius(outlineSize, logoSize)}px`)}

  :is(:hover, :focus-visible, [aria-expanded="true"]) > & {
    filter: none;
  }
`;

/**
 * The logo of the open space, which leads to other spaces and accounts and to all that belongs to
 * none. With `navIcon` it is one of the buttons at the sidebar's foot.
 */
export const AccountMenu = observer(function AccountMenu({ navIcon }: { navIcon?: boolean }) {
  const { accountGate, space } = runtime;
  const { spaceMenu } = accountGate;
  // Kept outside the menu's content, as is the dialog it shows, so that the question does not
  // depend on the content staying mounted.
  const [asksToLogOut, setAsksToLogOut] = useState(false);
  // Missing while no space is open. The label, the letter and the seed each have a stand-by for
  // that, so the button is drawn all the same.
  const name = space.currentSpace?.name;
  // A navigation button is called "Account", and the space's name moves to its description.
  // Elsewhere the name is itself the label, and no description repeats it.
  const label = navIcon ? t`Account` : (name ?? t`Space`);
  const logo = (
    <Logo
      kind="space"
      seed={space.currentSpaceId ?? "space"}
      label={name ?? "S"}
      src={space.currentSpaceLogoUrl}
      size={logoSize}
      letterSize={11}
    />
  );

  // Called on closing as well, which does nothing. On opening, the database engine is made ready
  // ahead of a choice, but only if the menu has more than one group; with a single group that work
  // is spared.
  const prepareChange = (isOpen: boolean) => {
    if (isOpen && spaceMenu.groups.length > 1) runtime.db.prepareEngine();
  };

  return (
    <BrowserDropdownMenu width={232} appearance="picker" onOpenChange={prepareChange}>
      <OverlayTooltip text={label} side={navIcon ? "top" : "bottom"}>
        <BrowserDropdownMenuTrigger
          aria-label={label}
          aria-description={navIcon ? name : undefined}
        >
          {navIcon ? (
            <NavButton>
              <Outline>{logo}</Outline>
            </NavButton>
          ) : (
            <ChromeIconButton>{logo}</ChromeIconButton>
          )}
        </BrowserDropdownMenuTrigger>
      </OverlayTooltip>
      <BrowserDropdownMenuContent>
        {menuElementsFromEntries(spaceMenu.menuItems, runAccountMenuEntry)}
        <BrowserMenuSeparator />
        <BrowserMenuItem icon="sign-out" onSelect={() => setAsksToLogOut(true)}>
          {t`Log out`}
        </BrowserMenuItem>
      </BrowserDropdownMenuContent>
      {asksToLogOut && (
        <SignOutConfirm allowComputerDisconnect onClose={() => setAsksToLogOut(false)} />
      )}
    </BrowserDropdownMenu>
  );
});
