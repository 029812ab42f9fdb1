import { SectionNote } from "../../settings/plain-page.tsx";

export function AppCatalog() {
  return <SectionNote section="apps" />;
}
