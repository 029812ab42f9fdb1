/*
 * Shows a strip that leads the user to the 1Password setting for this browser, as long as the
 * shared nudge says so. The nudge starts from its stored flag, a mount makes it check again, and
 * the cross dismisses it; the strip redraws when `isShown` changes.
 */
import { t } from "@lingui/core/macro";
import { XIcon } from "@phosphor-icons/react/X";
import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import styled from "styled-components";
import { IconButton } from "../../../components/button/icon-button.tsx";
import { OnePasswordNudge } from "./one-password-nudge.ts";
import { Strip } from "./strip.ts";

/**
 * The variable has to be an origin without a slash at its end, since the path brings its own.
 */
const helpUrl = `${import.meta.env.ONE_PASSWORD_HELP_ORIGIN}/getting-started-browser/`;

/**
 * Takes the free width, which pushes the dismiss button to the far end.
 */
const Text = styled.span`
  flex: 1;

  a {
    color: var(--blue);
  }
`;

/** One for all tabs of the window. */
const nudge = new OnePasswordNudge();

/** Without that step the password manager fills in nothing here, and does not say why. */
export const PasswordManagerNudge = observer(function PasswordManagerNudge() {
  // Stands above the early return, so that a hidden strip checks too and can still appear. `void`
  // drops the promise, as an effect may return only a cleanup function.
  useEffect(() => void nudge.check(), []);
  if (!nudge.isShown) return null;
  return (
    <Strip role="status">
      <Text>
        {t`1Password desktop is installed. Add Tovane as a trusted browser in 1Password → Settings → Developer to enable autofill.`}{" "}
        <a href={helpUrl} target="_blank" rel="noopener noreferrer">
          {t`Learn how`}
        </a>
      </Text>
      <IconButton
        $variant="plain"
        $size="sm"
        aria-label={t`Dismiss`}
        onClick={() => nudge.dismiss()}
      >
        <XIcon size={12} />
      </IconButton>
    </Strip>
  );
});
