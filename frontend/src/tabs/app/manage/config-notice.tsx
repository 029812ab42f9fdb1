/*
 * Turns the configuration issue of an app, if there is one, into a status card with its title,
 * description and a button for each action offered.
 */
import { WarningCircleIcon } from "@phosphor-icons/react/WarningCircle";
import { observer } from "mobx-react-lite";
import { configIssue } from "#shared/runtime/apps/app-tab/app-issue.ts";
import type { OpenApp } from "#shared/runtime/apps/app-tab/open-app.ts";
import { Button } from "../../../components/button/button.tsx";
import { Card } from "../../../components/page/card.ts";
import { CardHeaderRow } from "./card-parts.tsx";

/** Why an app shows neither its page nor what it is made of now. */
export const ConfigNotice = observer(function ConfigNotice({ app }: { app: OpenApp }) {
  // Worked out anew in each render, so MobX tracks what it reads and the card comes and goes with
  // the issue. Without an issue nothing is drawn. Action labels double as keys and must differ.
  const issue = configIssue(app);
  return (
    issue && (
      <Card role="status" aria-label={issue.title}>
        <CardHeaderRow
          icon={<WarningCircleIcon size={24} color="var(--error)" />}
          title={issue.title}
          subtitle={issue.description}
          actions={issue.actions.map(({ handler, label }) => (
            <Button key={label} onClick={() => handler()}>
              {label}
            </Button>
          ))}
        />
      </Card>
    )
  );
});
