import styled from "styled-components";
import { sanitizeVerificationCode } from "#shared/runtime/session/sign-in/verification-code.ts";
import {
  EmailCodeSignInForm,
  type EmailCodeSignInFormProps,
} from "../../components/forms/email-code-sign-in-form.tsx";
import { ModalBody } from "../../components/modal/modal-header.tsx";
import { useTypedText } from "./use-typed-text.ts";

export const AccountPanelBody = styled(ModalBody)`
  padding: 32px 28px 28px;
`;

/** The sign-in form for an opener in another page, whose answers take their time. */
export function PanelSignInForm(props: EmailCodeSignInFormProps) {
  const [email, typeEmail] = useTypedText(props.email, props.onSetEmail);
  const [code, typeCode] = useTypedText(props.code, props.onSetCode);

  return (
    <EmailCodeSignInForm
      {...props}
      email={email}
      code={code}
      onSetEmail={typeEmail}
      // A seventh digit changes nothing at the opener, so no answer would take it away.
      onSetCode={(text) => typeCode(sanitizeVerificationCode(text))}
    />
  );
}
