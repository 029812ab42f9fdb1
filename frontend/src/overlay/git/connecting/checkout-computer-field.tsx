import { t } from "@lingui/core/macro";
import { FieldCaption, FieldGroup } from "../../../components/form/field-parts.tsx";
import { ComputerIcon } from "../../../components/icon/computer-icon.tsx";
import { DialogText } from "../../../components/modal/dialog-speech.tsx";
import { Select } from "../../../components/select/select.tsx";
import type { ConnectRepoPanelProps } from "./connect-repo.tsx";

/** Where the files of the repository will lie. */
export function CheckoutComputerField(props: ConnectRepoPanelProps) {
  const { checkoutComputerId, checkoutComputerOptions, onAction } = props;
  const label = t`Clone to computer`;
  return (
    <FieldGroup>
      <FieldCaption>{label}</FieldCaption>
      {checkoutComputerOptions.length === 0 ? (
        <DialogText>
          {t`No computers can host this Git repository. Create a cloud computer or connect a device in Settings.`}
        </DialogText>
      ) : (
        <Select
          aria-label={label}
          placeholder={t`Select computer`}
          value={checkoutComputerId ?? ""}
          options={checkoutComputerOptions.map((computer) => ({
            value: computer.id,
            label: computer.label,
            subtitle: computer.disabledReason ?? computer.subtitle,
            disabled: computer.disabled,
            icon: <ComputerIcon type={computer.type} platform={computer.platform} />,
          }))}
          searchThreshold={8}
          maxPanelHeight={260}
          onChange={(id) => onAction({ type: "set-checkout-computer-id", checkoutComputerId: id })}
        />
      )}
    </FieldGroup>
  );
}
