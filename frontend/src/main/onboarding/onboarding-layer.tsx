import type { ReactNode } from "react";
import styled from "styled-components";
import { FieldError } from "../../components/form/field-parts.tsx";
import { AuthFormHeader } from "../../components/forms/auth-form-header.tsx";
import { KeyLayer } from "../../components/shortcut/key-layer.ts";
import { coverLayers } from "../../components/tokens/layers.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import { tabRing } from "../tab-ring.ts";
import { OnboardingUserBar } from "./onboarding-user-bar.tsx";

const Layer = styled.div`
  position: fixed;
  inset: 0;
  z-index: ${coverLayers.firstSteps};
  display: flex;
  padding-block: 64px;
  overflow: auto;
  background: var(--bg-main);
`;

const Card = styled.section`
  display: flex;
  flex-direction: column;
  gap: ${spacing.md}px;
  width: 460px;
  max-width: 100%;
  margin: auto;
  padding-inline: ${spacing.xl}px;

  > header {
    margin-bottom: 20px;
  }
`;

export const StepError = styled(FieldError).attrs({ role: "alert" })`
  padding-block: ${spacing.sm}px;
  text-align: center;
`;

interface OnboardingLayerProps {
  title: string;
  subtitle?: string;
  children: ReactNode;
}

/** Covers the window with one step, and takes the keys from the shell under it. */
export function OnboardingLayer({ title, subtitle, children }: OnboardingLayerProps) {
  return (
    <Layer {...tabRing}>
      <KeyLayer />
      <Card>
        <AuthFormHeader title={title} subtitle={subtitle} />
        {children}
      </Card>
      <OnboardingUserBar />
    </Layer>
  );
}
