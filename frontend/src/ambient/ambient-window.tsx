import { observer } from "mobx-react-lite";
import type { AmbientPage } from "./ambient-page.ts";
import { LiveColumn } from "./column/live-column.tsx";
import { AmbientTrigger } from "./trigger/ambient-trigger.tsx";

/** All that the voice assistant's window shows: a pill in a corner, and a column while it is open. */
export const AmbientWindow = observer(function AmbientWindow({ page }: { page: AmbientPage }) {
  return (
    <>
      {page.state.showColumn && <LiveColumn page={page} />}
      <AmbientTrigger page={page} />
    </>
  );
});
