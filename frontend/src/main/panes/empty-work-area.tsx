/*
 * Draws a centred column with a title, a line of text and up to two buttons, from which a browser
 * page or an app can be opened. The first button depends on whether the runtime can open a browser
 * tab, the second on who is logged in. It keeps no state of its own: what it shows is read from
 * the runtime at each render, and the clicks go back there.
 */
import { t } from "@lingui/core/macro";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { SquaresFourIcon } from "@phosphor-icons/react/SquaresFour";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { openBlankPage } from "#shared/runtime/browser/pages/open-blank-page.ts";
import { Button } from "../../components/button/button.tsx";
import { PageDescription, PageHeader, PageTitle } from "../../components/page/page-text.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import { ShortcutHint } from "../../components/tooltip/shortcut-hint.tsx";
import { runtime } from "../../runtime.ts";

/**
 * The padding at the foot lifts the centred content above the middle of the box by half of it, so
 * by 7vh.
 */
const Middle = styled.div`
  display: flex;
  flex-direction: column;
  justify-content: center;
  gap: ${spacing.md}px;
  max-width: 360px;
  height: 100%;
  margin-inline: auto;
  padding: 0 ${spacing.xl}px 14vh;
`;

const Heading = styled(PageHeader)`
  margin-bottom: ${spacing.md}px;
  text-align: center;
`;

export const EmptyWorkArea = observer(function EmptyWorkArea() {
  const { panes, session } = runtime;
  const { navigation } = panes;
  // Apps are chosen in the palette, which only users have.
  const isComputer = session.isLoggedInAsComputer;
  // The two conditions are independent. For a session logged in as a computer, where no browser
  // tab can be opened either, the text stands alone.
  return (
    <Middle data-allow-shell-tab-focus="true">
      <Heading>
        <PageTitle>{t`Work area`}</PageTitle>
        <PageDescription>
          {isComputer
            ? t`What runs on this computer opens here.`
            : t`Open websites, apps, and files alongside your conversation.`}
        </PageDescription>
      </Heading>
      {runtime.canOpenTab("browser") && (
        <Button
          fullWidth
          contentAlign="between"
          left={<GlobeIcon />}
          right={<ShortcutHint combo="mod+t" />}
          onClick={() => openBlankPage(runtime)}
        >
          {t`Open browser`}
        </Button>
      )}
      {!isComputer && (
        <Button
          fullWidth
          contentAlign="start"
          left={<SquaresFourIcon />}
          onClick={() => navigation.openAppPicker({ target: "work" })}
        >
          {t`Open app`}
        </Button>
      )}
    </Middle>
  );
});
