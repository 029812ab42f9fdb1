import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { Button } from "../../../components/button/button.tsx";
import { tint } from "../../../components/tokens/colors.ts";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { runtime } from "../../../runtime.ts";

const Strip = styled.div`
  display: flex;
  flex: none;
  align-items: center;
  gap: ${spacing.lg}px;
  padding: ${spacing.md}px ${spacing.xl}px;
  background: var(--fill-subtle);
  font-size: ${fontSizes.small}px;

  &[data-mode="failed"],
  &[data-mode="user_action"] {
    background: ${tint("--orange", 0.14)};
  }
`;

/** Says that the site wants to know whether its visitor is a person. */
export const ChallengeBanner = observer(function ChallengeBanner(props: { browserTabId: string }) {
  const { browserTabId } = props;
  const { browserChallenge } = runtime;
  const { mode, showRetry, subtitle, title, visible } = browserChallenge.bannerForTab(browserTabId);
  if (!visible) return null;
  return (
    <Strip role="status" data-mode={mode}>
      {title}
      {showRetry && (
        <Button $size="sm" onClick={() => browserChallenge.retry(browserTabId)}>
          {subtitle || t`Try again`}
        </Button>
      )}
    </Strip>
  );
});
