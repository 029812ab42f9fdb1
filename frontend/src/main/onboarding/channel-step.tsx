import { t } from "@lingui/core/macro";
import { ChatCircleIcon } from "@phosphor-icons/react/ChatCircle";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { FirstSteps } from "#shared/runtime/workspace/onboarding/first-steps.ts";
import { Button } from "../../components/button/button.tsx";
import { messagingProviderIcons } from "../../components/icon/messaging-provider-icons.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { runtime } from "../../runtime.ts";

import { OnboardingLayer, StepError } from "./onboarding-layer.tsx";

/** As high before its tiles have come, so that the button below does not move under the pointer. */
const Tiles = styled.div`
  display: grid;
  grid-template-columns: repeat(3, 1fr);
  gap: ${spacing.md}px;
  height: 96px;
`;

const Tile = styled(Button)`
  height: 100%;

  > span {
    flex-direction: column;
  }
`;

const steps = new FirstSteps(runtime);

export const ChannelStep = observer(function ChannelStep() {
  const { onboarding } = runtime;
  const error = onboarding.error ?? onboarding.channels?.error;
  const shape = { fullWidth: true, $size: "xl", disabled: onboarding.finishing } as const;
  return (
    <OnboardingLayer
      title={t`Where should I message you?`}
      subtitle={t`Pick the app you check most.`}
    >
      <Tiles>
        {steps.channelButtons.map(({ provider, shortLabel, hint }) => {
          const Logo = messagingProviderIcons[provider];
          return (
            <Tooltip key={provider} content={hint}>
              <Tile
                {...shape}
                left={<Logo size={32} />}
                onClick={() => void steps.pickChannel(provider)}
              >
                {shortLabel}
              </Tile>
            </Tooltip>
          );
        })}
      </Tiles>
      <Button
        {...shape}
        left={<ChatCircleIcon size={16} />}
        onClick={() => void steps.pickChannel("tovane")}
      >
        {t`Chat here in Tovane`}
      </Button>
      {error && <StepError>{error}</StepError>}
    </OnboardingLayer>
  );
});
