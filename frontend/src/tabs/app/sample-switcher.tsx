/*
 * Puts a small panel over an app's tab that switches it between sample states. Mounting it opens a
 * review on the tab with AppReviewMock, and from then on the mode lives in `tab.review`; the
 * component keeps no state. Both the select and the "Next" button go through `show`, which sets
 * the mode and then turns to the section where the sample can be seen.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useLayoutEffect } from "react";
import styled from "styled-components";
import type { AppTab } from "#shared/runtime/apps/app-tab/app-tab.ts";
import { AppReviewMock } from "#shared/runtime/apps/app-tab/review/app-review-mock.ts";
import { realMode, reviewOptions } from "#shared/runtime/apps/app-tab/review/review-scenarios.ts";
import { Button } from "../../components/button/button.tsx";
import { Card } from "../../components/page/card.ts";
import { Select } from "../../components/select/select.tsx";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";

const Panel = styled(Card)`
  position: absolute;
  z-index: 1;
  top: ${spacing.sm}px;
  right: ${spacing.lg}px;
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  padding: ${spacing.sm}px;
  box-shadow: var(--shadow-md);
`;

const Activity = styled.span`
  max-width: 220px;
  padding-left: ${spacing.md}px;
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  ${oneLine}
`;

/** Shows the tab of an app in any state that it can be in, for who develops this program. */
export const SampleSwitcher = observer(function SampleSwitcher({ tab }: { tab: AppTab }) {
  const { content, review } = tab;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another app has samples of its own
  useLayoutEffect(() => tab.openReview(AppReviewMock), [tab, content]);
  // There is no review until the effect above has run. This return has to stay below the hook,
  // since hooks must run in the same order on each render.
  if (!review) return null;
  const mode = review.mode ?? realMode;
  const options = reviewOptions();
  // The sample is read after `setMode`, so that its group belongs to the new mode. Groups other
  // than these two leave the section as it is.
  const show = (id = realMode) => {
    review.setMode(id);
    const { group } = review.sample?.scenario ?? {};
    if (group === "Production") tab.setContentSection("release");
    if (group === "Domains") tab.setContentSection("access");
  };
  // Wraps around: with 5 options, position 4 leads to (4 + 1) % 5 = 0. A mode that isn't listed
  // has position -1 and so leads to the first option.
  const showNext = () => {
    const position = options.findIndex(({ value }) => value === mode);
    show(options[(position + 1) % options.length]?.value);
  };
  return (
    <Panel role="group" aria-label="Sample states">
      {review.lastAction && <Activity role="status">{review.lastAction}</Activity>}
      <Select
        inline
        prefix={t`Mock`}
        aria-label="Sample state"
        value={mode}
        options={options}
        maxPanelHeight={600}
        onChange={show}
      />
      <Tooltip content={t`Cycle mock state`} side="bottom">
        <Button onClick={showNext}>{t`Next`}</Button>
      </Tooltip>
    </Panel>
  );
});
