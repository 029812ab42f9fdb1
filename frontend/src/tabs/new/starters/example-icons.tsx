/*
 * Maps icon names, held as plain strings, to ready-made Phosphor icon elements at a fixed size of
 * 16. The elements are created once, when the module loads, and a lookup hands back that same
 * element. React elements are immutable descriptions, so one of them can appear in several places
 * at the same time.
 */
import { AddressBookIcon } from "@phosphor-icons/react/AddressBook";
import { BinocularsIcon } from "@phosphor-icons/react/Binoculars";
import { CalendarIcon } from "@phosphor-icons/react/Calendar";
import { ChartLineIcon } from "@phosphor-icons/react/ChartLine";
import { CheckCircleIcon } from "@phosphor-icons/react/CheckCircle";
import { DownloadSimpleIcon } from "@phosphor-icons/react/DownloadSimple";
import { EnvelopeIcon } from "@phosphor-icons/react/Envelope";
import { EyeIcon } from "@phosphor-icons/react/Eye";
import { FileTextIcon } from "@phosphor-icons/react/FileText";
import { FunnelSimpleIcon } from "@phosphor-icons/react/FunnelSimple";
import { HeadphonesIcon } from "@phosphor-icons/react/Headphones";
import { ImageIcon } from "@phosphor-icons/react/Image";
import { KanbanIcon } from "@phosphor-icons/react/Kanban";
import { MegaphoneIcon } from "@phosphor-icons/react/Megaphone";
import { MicrophoneIcon } from "@phosphor-icons/react/Microphone";
import { MoneyIcon } from "@phosphor-icons/react/Money";
import { NewspaperIcon } from "@phosphor-icons/react/Newspaper";
import { PackageIcon } from "@phosphor-icons/react/Package";
import { RobotIcon } from "@phosphor-icons/react/Robot";
import { TreeStructureIcon } from "@phosphor-icons/react/TreeStructure";
import { UsersThreeIcon } from "@phosphor-icons/react/UsersThree";
import { WalletIcon } from "@phosphor-icons/react/Wallet";
import { WaveformIcon } from "@phosphor-icons/react/Waveform";
import type { ReactElement } from "react";

/**
 * The values are elements, not components: put one straight into JSX as a child, since using it as
 * a tag would fail. A name without an entry gives undefined, which React renders as nothing, so
 * such a lookup leaves a gap and throws no error. Size 16 is set on the elements themselves and so
 * wins over a size from Phosphor's IconContext; colour is not set and follows the surrounding
 * text. A new icon should carry the same size to line up with the others.
 */
export const EXAMPLE_ICONS: Partial<Record<string, ReactElement>> = {
  AddressBook: <AddressBookIcon size={16} />,
  Binoculars: <BinocularsIcon size={16} />,
  Calendar: <CalendarIcon size={16} />,
  ChartLine: <ChartLineIcon size={16} />,
  CheckCircle: <CheckCircleIcon size={16} />,
  DownloadSimple: <DownloadSimpleIcon size={16} />,
  Envelope: <EnvelopeIcon size={16} />,
  Eye: <EyeIcon size={16} />,
  FileText: <FileTextIcon size={16} />,
  FunnelSimple: <FunnelSimpleIcon size={16} />,
  Headphones: <HeadphonesIcon size={16} />,
  Image: <ImageIcon size={16} />,
  Kanban: <KanbanIcon size={16} />,
  Megaphone: <MegaphoneIcon size={16} />,
  Microphone: <MicrophoneIcon size={16} />,
  Money: <MoneyIcon size={16} />,
  Newspaper: <NewspaperIcon size={16} />,
  Package: <PackageIcon size={16} />,
  Robot: <RobotIcon size={16} />,
  TreeStructure: <TreeStructureIcon size={16} />,
  UsersThree: <UsersThreeIcon size={16} />,
  Wallet: <WalletIcon size={16} />,
  Waveform: <WaveformIcon size={16} />,
};
