/*
 * Lists an app's components and skills in two titled groups, leaving out a group that has no
 * entries. Each component goes to a page card if its type is "ui" and to a process card otherwise.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { OpenApp } from "#shared/runtime/apps/app-tab/open-app.ts";
import { CardGroup } from "./card-parts.tsx";
import { PageCard, ProcessCardView, SkillCard } from "./component-cards.tsx";

/** The parts of an app. */
export const ContentsSection = observer(function ContentsSection({ app }: { app: OpenApp }) {
  // Component names do double duty: as React keys they must be unique within their list, and
  // `processCard` looks up the store of a process by the same name.
  const { skillComponents, uiAndProcessComponents } = app.details;
  return (
    <>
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
