import { t } from "@lingui/core/macro";
import { WarningCircleIcon } from "@phosphor-icons/react/WarningCircle";
import { observer } from "mobx-react-lite";
import { configIssue } from "#shared/runtime/app-tab/app-issue.ts";
import type { OpenApp } from "#shared/runtime/app-tab/open-app.ts";
import { Button } from "../../../components/button/button.tsx";
import { Card } from "../../../components/page/card.ts";
import { CardGroup, CardHeaderRow } from "./card-parts.tsx";
import { PageCard, ProcessCardView, SkillCard } from "./component-cards.tsx";

/** The parts of an app. */
export const ContentsSection = observer(function ContentsSection({ app }: { app: OpenApp }) {
  const { skillComponents, uiAndProcessComponents } = app.details;
  const issue = configIssue(app);
  return (
    <>
      {issue && (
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
      )}
      {uiAndProcessComponents.length > 0 && (
        <CardGroup title={t`Components`} subtitle={t`Screens and processes in this app.`}>
          {uiAndProcessComponents.map((component) =>
            component.type === "ui" ? (
              <PageCard key={component.name} app={app} page={component} />
            ) : (
              <ProcessCardView key={component.name} card={app.processCard(component.name)} />
            ),
          )}
        </CardGroup>
      )}
      {skillComponents.length > 0 && (
        <CardGroup title={t`Skills`} subtitle={t`Skills included in this app.`}>
          {skillComponents.map((skill) => (
            <SkillCard key={skill.name} app={app} skill={skill} />
          ))}
        </CardGroup>
      )}
    </>
  );
});
