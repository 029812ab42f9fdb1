/*
 * Shows the form for reporting an issue while the support store says it is open. The body and the
 * submitting state live in that store, while the answer to the latest mention search is kept in
 * the component and handed to the panel with the id of its request.
 */
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { getOverlayClient } from "#shared/runtime/ground/overlay/overlay-client.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import type { MentionSearchResponse, ReportAction, ReportView } from "#shared/types/report.ts";
import { OverlayModal } from "../../components/overlay/overlay-modal.tsx";
import { runtime } from "../../runtime.ts";

/**
 * The form is mounted anew for each report, so no search answer is left from the one before.
 */
export const ReportIssueHost = observer(function ReportIssueHost() {
  return runtime.support.isReportOpen && <OpenReport />;
});

const OpenReport = observer(function OpenReport() {
  const { mentions, support } = runtime;
  const [mentionSearchResponse, setResponse] = useState<MentionSearchResponse | null>(null);
  // The effect does nothing on mounting and only hands React the cleanup for unmounting.
  useEffect(() => closePanelsWithReport, []);

  const search = async (query: string, requestId: number) => {
    // A failed search counts as one without results, so the panel still gets an answer to its
    // request. If request 3 ends before request 2, the late results of 2 are dropped, as 3 is
    // greater than 2.
    const results = await mentions.search(query).catch(() => []);
    // An overtaken search may end after the newer one, whose answer must stand.
    setResponse((last) => (last && last.requestId > requestId ? last : { requestId, results }));
  };
  const act = (action: ReportAction) => {
    switch (action.type) {
      case "set-body":
        return support.setReportBody(action.value);
      case "mention-search":
        return search(action.query, action.requestId);
      case "mention-reset":
        mentions.reset();
        return setResponse(null);
      case "submit":
        return support.submitReport(action.body);
      default:
        // Any action not named above closes the report.
        return support.closeReport();
    }
  };
  const { reportBody: body, isSubmitting: submitting } = support;

  return (
    <OverlayModal
      open
      contentKey={PanelContentKey.ReportIssue}
      contentProps={{ body, submitting, mentionSearchResponse } satisfies ReportView}
      maxWidth={480}
      overflow="visible"
      onAction={(action) => void act(action as ReportAction)}
      onOpenChange={() => support.closeReport()}
    />
  );
});

/** The host may go while the report stays open. */
function closePanelsWithReport() {
  if (!runtime.support.isReportOpen) void getOverlayClient()?.closeAll("dismiss");
}
