/*
 * Maps icon names, held as plain strings, to icon components from the Phosphor library. Nothing is
 * rendered here: the values are component references, so whoever looks one up picks the size,
 * weight and colour when rendering it. The imports go to one module per icon, which spares the
 * bundler from walking the whole icon set.
 */
import type { Icon } from "@phosphor-icons/react";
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

/**
 * The key is the icon's name without the "Icon" suffix, so "ChartLine" gives ChartLineIcon.
 * Partial makes a lookup by string yield Icon or undefined, and the compiler then makes callers
 * deal with a name that has no entry. A new icon needs both its import and its entry here, with
 * the key spelled exactly as the data that refers to it, since the match is case-sensitive.
 */
export const EXAMPLE_ICONS: Partial<Record<string, Icon>> = {
  AddressBook: AddressBookIcon,
  Binoculars: BinocularsIcon,
  Calendar: CalendarIcon,
  ChartLine: ChartLineIcon,
  CheckCircle: CheckCircleIcon,
  DownloadSimple: DownloadSimpleIcon,
  Envelope: EnvelopeIcon,
  Eye: EyeIcon,
  FileText: FileTextIcon,
  FunnelSimple: FunnelSimpleIcon,
  Headphones: HeadphonesIcon,
  Image: ImageIcon,
  Kanban: KanbanIcon,
  Megaphone: MegaphoneIcon,
  Microphone: MicrophoneIcon,
  Money: MoneyIcon,
  Newspaper: NewspaperIcon,
  Package: PackageIcon,
  Robot: RobotIcon,
  TreeStructure: TreeStructureIcon,
  UsersThree: UsersThreeIcon,
  Wallet: WalletIcon,
  Waveform: WaveformIcon,
};
