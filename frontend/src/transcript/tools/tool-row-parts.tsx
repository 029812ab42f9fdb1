import { t } from "@lingui/core/macro";
import type { ToolBodyPaint } from "#shared/runtime/conversation/tool-calls/tool-body-paint.ts";
import type { PlanChecklistItem } from "#shared/runtime/files/open-file/plans/plan-checklist.ts";
import type { ToolRowProps } from "../activity/tool-row.tsx";
import { highlightText } from "../markdown/find-marks.tsx";
import { buildFindSpecs, type FindMatch } from "../markdown/find-ranges.ts";
import { AppResultFrame } from "./app-result-frame.tsx";
import { GrowIn } from "./grow-in.tsx";
import { PaintedImageCard } from "./image-card.tsx";
import { CitationList, FallbackText, PlanItemList, ToolMarkdown, ToolPre } from "./tool-texts.tsx";

/** What the kind of a call's body changes in its row. */
export type ToolRowParts = Omit<ToolRowProps, "tool" | "badgeDisplay">;

/** As far as plain data tells; a row with a store adds what can be clicked or is still loading. */
export function paintedRowParts(
  paint: ToolBodyPaint,
  findMatches: readonly FindMatch[],
  onImageClick?: (url: string) => void,
): ToolRowParts {
  const { body, childThread: child, imageUrl } = paint;
  const bodyMatches = findMatches.filter(({ tier }) => tier !== "always");
  const pre = (text: string | undefined) =>
    text ? <ToolPre>{highlightText(text, buildFindSpecs(bodyMatches))}</ToolPre> : null;
  switch (body.kind) {
    case "webSearch": {
      const { webSearchTitle: title, citations, webSearchFallback: text } = paint;
      // The title names the query already.
      const heading = title ? { title, subtitle: "" } : {};
      if (citations?.length)
        return { ...heading, children: <CitationList citations={citations} /> };
      return { ...heading, children: text ? <FallbackText text={text} /> : null };
    }
    case "childThread": {
      const children = pre(paint.childThreadError) ?? checklist(child?.planItems);
      if (!child) return { children };
      const { title, subtitle, showShimmer: segmentStreaming } = child;
      return { title, subtitle, segmentStreaming, children };
    }
    case "plan":
      return {
        children: paint.planMissing ? pre(t`Plan file missing`) : checklist(paint.planItems),
      };
    case "liveSession":
      return { title: paint.liveTitle, subtitle: paint.liveSubtitle };
    case "embed":
      return { growContent: true, children: <AppResultFrame url={body.url} /> };
    case "media": {
      if (!imageUrl) return {};
      const open = onImageClick && (() => onImageClick(imageUrl));
      return { growContent: true, children: <PaintedImageCard url={imageUrl} onClick={open} /> };
    }
    case "markdown":
      return {
        children: (
          <GrowIn>
            <ToolMarkdown content={body.content} />
          </GrowIn>
        ),
      };
    case "error":
      return { children: pre(body.text) };
    case "result":
      return {
        children: (
          <>
            {body.command && <ToolPre>{body.command}</ToolPre>}
            {pre(body.text)}
          </>
        ),
      };
    default:
      return {};
  }
}

function checklist(items: readonly PlanChecklistItem[] | undefined) {
  return items?.length ? <PlanItemList planItems={items} /> : null;
}
