import { t } from "@lingui/core/macro";
import { EnvelopeSimpleIcon } from "@phosphor-icons/react/EnvelopeSimple";
import styled from "styled-components";
import { SERVICE_APP_DOMAIN } from "#shared/build-settings/public-addresses.ts";
import { oneLine } from "../../components/tokens/one-line.ts";

// Small drawings of what comes of a request. They are pictures, so sizes are their own.

const Square = styled.i<{ $color: string }>`
  flex: none;
  width: 8px;
  height: 8px;
  border-radius: 2px;
  background: var(${({ $color }) => $color});
`;

const WindowBar = styled.div`
  display: flex;
  align-items: center;
  gap: 4px;
  padding: 7px 9px;
  border-bottom: 1px solid var(--border);

  i {
    width: 6px;
    height: 6px;
    border-radius: 50%;
    background: var(--border-visible);
  }

  span {
    flex: 1;
    margin-left: 6px;
    padding: 2px 7px;
    border-radius: 6px;
    background: var(--fill-subtle);
    color: var(--text-muted);
    font-size: 9px;
    ${oneLine}
  }
`;

/** The site has its own colours, whatever the theme. */
const Site = styled.div`
  display: flex;
  flex-direction: column;
  gap: 12px;
  height: 100%;
  padding: 10px 12px;
  background: #14181f;
  color: #fff;
  font-size: 10px;

  header {
    display: flex;
    align-items: center;
    justify-content: space-between;
    font-weight: 600;
  }

  header span {
    padding: 3px 8px;
    border-radius: 6px;
    background: #fff;
    color: #14181f;
  }

  strong {
    font-size: 16px;
    line-height: 1.2;
  }
`;

const Tiles = styled.div`
  display: grid;
  grid-template-columns: repeat(3, 1fr);
  gap: 6px;

  div {
    height: 34px;
    padding: 7px;
    border-radius: 6px;
    background: #ffffff1a;
  }

  i {
    display: block;
  }
`;

export function WebsitePicture() {
  return (
    <>
      <WindowBar>
        <i />
        <i />
        <i />
        <span>{`rivera-plumbing.${SERVICE_APP_DOMAIN}`}</span>
      </WindowBar>
      <Site>
        <header>
          Rivera Plumbing
          <span>{t`Book`}</span>
        </header>
        <strong>{t`Fast, reliable plumbing`}</strong>
        <Tiles>
          {["--error", "--blue", "--warning"].map((color) => (
            <div key={color}>
              <Square $color={color} />
            </div>
          ))}
        </Tiles>
      </Site>
    </>
  );
}

const Sheet = styled.div`
  display: flex;
  flex-direction: column;
  padding: 6px 14px;
  color: var(--text-primary);
  font-size: 11px;
`;

const Line = styled.div`
  display: flex;
  align-items: center;
  gap: 7px;
  min-height: 30px;

  & + & {
    border-top: 1px solid var(--border);
  }

  span {
    flex: 1;
    ${oneLine}
  }

  svg {
    color: var(--error);
  }
`;

const Title = styled(Line)`
  min-height: 36px;
  font-weight: 600;

  span {
    white-space: normal;
  }
`;

const Flag = styled.b<{ $color: string }>`
  color: var(${({ $color }) => $color});
  font-weight: 500;
`;

export function InboxPicture() {
  return (
    <Sheet>
      <Title>
        <EnvelopeSimpleIcon size={15} weight="fill" />
        <span>{t`Inbox summary`}</span>
      </Title>
      <Line>
        <span>Maya Chen</span>
        <Flag $color="--error">{t`Urgent`}</Flag>
      </Line>
      <Line>
        <span>Clearpay</span>
        <Flag $color="--warning">{t`Reply`}</Flag>
      </Line>
      <Line>
        <span>Codeyard</span>
        <Flag $color="--text-muted">{t`FYI`}</Flag>
      </Line>
    </Sheet>
  );
}

const leads = [
  { company: "Northwind Bakery", color: "--success" },
  { company: "Harbor & Co", color: "--warning" },
  { company: "Fieldstone", color: "--success" },
  { company: "Lumen Studio", color: "--text-muted" },
];

export function LeadsPicture() {
  return (
    <Sheet>
      <Title>
        <span>{t`Lead`}</span>
        {t`Status`}
      </Title>
      {leads.map(({ company, color }) => (
        <Line key={company}>
          <span>{company}</span>
          <Square $color={color} />
        </Line>
      ))}
    </Sheet>
  );
}
