/*
 * Renders a settings note for the connections section, without any catalogue.
 */
import { SectionNote } from "../../settings/plain-page.tsx";

export function ConnectorCatalog() {
  return <SectionNote section="connections" />;
}
