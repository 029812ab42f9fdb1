import { observer } from "mobx-react-lite";
import { runtime } from "../../runtime.ts";
import { ChannelStep } from "./channel-step.tsx";
import { ConnectToolsStep } from "./connect-tools-step.tsx";
import { HeardFromPage } from "./heard-from-page.tsx";

/** All first steps come as one download, so that the shell never shows between two of them. */
export const OnboardingSteps = observer(function OnboardingSteps() {
  const { firstRunVisible, spaceStep } = runtime.onboarding;
  if (firstRunVisible) return <HeardFromPage />;
  if (spaceStep === "connect") return <ConnectToolsStep />;
  return spaceStep === "channel" && <ChannelStep />;
});
