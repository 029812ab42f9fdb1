/*
 * Frames the update status card with a translated title and description and passes it no data.
 */
import { t } from "@lingui/core/macro";
import { Section } from "../section.tsx";
import { UpdatesStatusCard } from "./updates-status-card.tsx";

export function UpdatesSection() {
  return (
    <Section title={t`Updates`} description={t`App version and update status.`}>
      <UpdatesStatusCard />
    </Section>
  );
}
