/*
 * Draws the sidebar of a device in computer mode: the space's logo and name, the computer's label,
 * and a button that shows the account gate. It holds no state of its own and follows the runtime's
 * stores.
 */
import { t } from "@lingui/core/macro";
import { UserSwitchIcon } from "@phosphor-icons/react/UserSwitch";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { LetterTile } from "../../components/avatar/letter-tile.tsx";
import { Button } from "../../components/button/button.tsx";
import { spacing, titleStripHeight } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";
import { SidebarAside } from "./sidebar-aside.ts";
import { RowSubtitle, RowText, RowTitle } from "./two-line-row.ts";

/**
 * Keeps its 260px however narrow the window gets. The padding at the top is as high as the title
 * strip, so the content starts below it.
 */
const Column = styled(SidebarAside)`
  flex: none;
  gap: ${spacing.md}px;
  width: 260px;
  padding: ${titleStripHeight}px ${spacing.md}px ${spacing.md}px;
`;

/**
 * Takes up the free room, which leaves the button after it at the column's end.
 */
const Space = styled.div`
  display: flex;
  flex: 1;
  align-items: flex-start;
  gap: 10px;
`;

/** Says which space this device serves, and leads back to the accounts. What runs on it is still to come. */
export const ComputerModeSidebar = observer(function ComputerModeSidebar() {
  const { accountGate, computer, space } = runtime;
  // An empty name is replaced too, which `??` would let through.
  const name = space.currentSpace?.name || t`Space`;
  return (
    <Column aria-label={t`Sidebar`}>
      <Space>
        <LetterTile
          kind="space"
          seed={space.currentSpaceId ?? ""}
          label={name}
          src={space.currentSpaceLogoUrl}
          size={32}
        />
        <RowText>
          <RowTitle>{name}</RowTitle>
          <RowSubtitle>{computer.currentDeviceComputer?.label || t`Computer`}</RowSubtitle>
        </RowText>
      </Space>
      <Button
        fullWidth
        $size="lg"
        contentAlign="start"
        left={<UserSwitchIcon size={16} />}
        onClick={() => accountGate.show()}
      >
        {t`Switch account`}
      </Button>
    </Column>
  );
});
