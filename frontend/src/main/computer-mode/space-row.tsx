/*
 * Draws the row that names the current space and this computer, with a menu behind it. What it
 * shows is read from the runtime's stores during render, so the observer redraws when the space,
 * its logo or the connection changes. Choosing an entry that ends something makes no call yet: it
 * sets local state, which mounts a confirm prompt, and the prompt's confirm handler clears that
 * state and then acts. Switching the account asks nothing and opens the account gate at once.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import styled from "styled-components";
import { avatarTileBackground } from "#shared/runtime/ground/icons/seeded-avatar.ts";
import type { NativeMenuItem } from "#shared/types/menu.ts";
import { LetterTile } from "../../components/avatar/letter-tile.tsx";
import { DropdownMenuTrigger } from "../../components/menu/native-menu-triggers.tsx";
import { ConfirmPrompt } from "../../components/overlay/confirm-prompt.tsx";
import { themed } from "../../components/tokens/colors.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { sidebarPillGutter } from "../../components/tokens/sidebar-metrics.ts";
import { runtime } from "../../runtime.ts";
import { RowButton, RowSubtitle, RowText, RowTitle } from "../sidebar/two-line-row.ts";

/**
 * The hover background also holds while aria-expanded is true, so the row stays marked after the
 * pointer has moved off it.
 */
const Row = styled(RowButton)`
  flex: none;
  width: auto;
  height: 46px;
  margin: 0 ${sidebarPillGutter}px ${sidebarPillGutter}px;

  &[aria-expanded="true"] {
    background: var(--bg-hover);
  }
`;

/**
 * The letter tile inside is 28px in a 32px box, which leaves a rim of 2px on each side in the
 * tile's own background. A border on the child would draw a line inside that rim, so it is
 * removed.
 */
const Tile = styled.span`
  display: flex;
  flex: none;
  align-items: center;
  justify-content: center;
  width: 32px;
  height: 32px;
  ${smoothCorners("var(--radius-sm)")}

  > * {
    border: 0;
  }
`;

const Device = styled.span`
  display: flex;
  align-items: center;
  gap: 6px;
`;

/**
 * Colour is the dot's visible sign of the state. Without forced-color-adjust a forced-colours mode
 * would replace the background and both states would look the same.
 */
const Dot = styled.span`
  flex: none;
  width: 6px;
  height: 6px;
  border-radius: 50%;
  forced-color-adjust: none;
`;

/** Which space this device serves and how it stands; a click offers the ways out. */
export const SpaceRow = observer(function SpaceRow() {
  const { accountGate, computer, computerSettings, session, space } = runtime;
  // Null means no prompt. One value for both questions keeps the two prompts from being open
  // together.
  const [question, setQuestion] = useState<"leave-space" | "log-out-ai" | null>(null);
  const spaceId = space.currentSpaceId;
  // The same seed goes to the tile's background and to the letter tile. The fixed fallback keeps
  // the look steady while there is no space id.
  const seed = spaceId ?? "computer-mode";
  // Stays empty when there is no name, because the two places that show it fall back differently:
  // the text to "Space", the letter tile to "C".
  const name = space.currentSpace?.name ?? "";
  const shownName = name || t`Space`;
  const logoUrl = space.currentSpaceLogoUrl;
  const isOnline = computer.localControlAvailable;
  const status = isOnline ? t`Online` : t`Offline`;
  const deviceId = computer.deviceComputerId;
  // An empty label counts as missing here, hence || and not ??. With no entry for the device, the
  // row reads "Computer" when online and "Disconnected" when offline.
  const label =
    computerSettings.computerLabelMap.get(deviceId ?? "") ||
    (isOnline ? t`Computer` : t`Disconnected`);

  // The separator belongs to this group, so a menu without these entries does not end in a stray
  // line.
  const leaving: NativeMenuItem[] = [
    { type: "separator" },
    { type: "item", id: "leave-space", label: t`Leave space` },
    { type: "item", id: "log-out-ai", label: t`Log out AI` },
  ];
  const items: NativeMenuItem[] = [
    { type: "item", id: "switch-account", label: t`Switch account` },
    ...(computer.canDisconnect ? leaving : []),
  ];
  // The ids of the last two entries are also the values of the question state, so the comparison
  // narrows the string and it can be stored as it is.
  const onSelect = (id: string) => {
    if (id === "switch-account") accountGate.show();
    else if (id === "leave-space" || id === "log-out-ai") setQuestion(id);
  };
  // The prompt closes before anything is awaited, so it does not linger during the request. If
  // either id is missing, closing is all that happens. The panel has to be opened first because
  // the lifecycle actions come from its result.
  const leaveSpace = async () => {
    setQuestion(null);
    if (!deviceId || !spaceId) return;
    const { actions } = await computerSettings.openPanel();
    await actions.lifecycle.leaveComputerSpace(deviceId, spaceId);
  };
  const logOut = () => {
    setQuestion(null);
    void session.logOutComputer();
  };

  return (
    <>
      <DropdownMenuTrigger items={items} onSelect={onSelect}>
        <Row title={`${shownName} · ${label}`}>
          <Tile
            style={{
              background: logoUrl ? undefined : themed(avatarTileBackground(seed, "space")),
            }}
          >
            <LetterTile kind="space" seed={seed} label={name || "C"} src={logoUrl} size={28} />
          </Tile>
          <RowText>
            <RowTitle>{shownName}</RowTitle>
            <Device>
              <RowSubtitle>{label}</RowSubtitle>
              <Dot
                role="img"
                aria-label={status}
                title={status}
                style={{ background: isOnline ? "var(--success)" : "var(--text-muted)" }}
              />
            </Device>
          </RowText>
        </Row>
      </DropdownMenuTrigger>
      {question === "leave-space" && (
        <ConfirmPrompt
          danger
          title={t`Leave ${shownName}?`}
          description={t`This computer will be removed from this space. Terminals and sessions in this space will be cleaned up.`}
          confirmLabel={t`Leave space`}
          onConfirm={() => void leaveSpace()}
          onCancel={() => setQuestion(null)}
        />
      )}
      {question === "log-out-ai" && (
        <ConfirmPrompt
          danger
          title={t`Log out AI`}
          description={t`This will revoke the machine token and disconnect the AI from this computer. You can re-link it later from settings.`}
          confirmLabel={t`Log out`}
          onConfirm={logOut}
          onCancel={() => setQuestion(null)}
        />
      )}
    </>
  );
});
