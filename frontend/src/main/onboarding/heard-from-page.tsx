import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { FirstSteps } from "#shared/runtime/workspace/onboarding/first-steps.ts";
import { Button, PlainButton } from "../../components/button/button.tsx";
import { runtime } from "../../runtime.ts";

import { WaitlistView } from "../create-space/waitlist-view.tsx";
import { OnboardingLayer, StepError } from "./onboarding-layer.tsx";

const steps = new FirstSteps(runtime);

export const HeardFromPage = observer(function HeardFromPage() {
  const { onboarding, session, shell } = runtime;
  if (shell.showWaitlist) return <WaitlistView email={session.user?.email ?? ""} />;

  const error = onboarding.error ?? shell.createSpaceError;
  const shape = { fullWidth: true, $size: "xl", disabled: onboarding.creatingSpace } as const;
  return (
    <OnboardingLayer title={t`How did you hear about Tovane?`}>
      {error && <StepError>{error}</StepError>}
      {steps.heardFromChoices.map(({ id, label }) => (
        <Button key={id} {...shape} onClick={() => void steps.pickHeardFrom(id)}>
          {label}
        </Button>
      ))}
      <PlainButton {...shape} onClick={() => void steps.pickHeardFrom()}>{t`Skip`}</PlainButton>
    </OnboardingLayer>
  );
});
