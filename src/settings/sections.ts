/*
 * Describes the navigation of the settings as groups of labelled links, and narrows it by a search
 * text. The groups are built first and then passed to the search, which returns new groups and
 * leaves the given ones unchanged.
 */
import {
  CreditCard,
  Gauge,
  type LucideIcon,
  Plug,
  Settings,
  Shield,
  UserRound,
  Wrench,
} from "lucide-react";
import { hasHostedService } from "../lib/bridge.js";

/**
 * The id must equal the one its section renders, as "settings-usage" does in UsageSection.
 */
interface SettingsNavItem {
  /** The id of the section's element. */
  id: string;
  label: string;
  icon: LucideIcon;
}

export interface SettingsNavGroup {
  label: string;
  items: readonly SettingsNavItem[];
}

/**
 * Built anew on each call, so the icon of "Usage & billing" follows what hasHostedService()
 * answers at that moment.
 */
export function settingsNavGroups(): readonly SettingsNavGroup[] {
  return [
    {
      label: "Personal",
      items: [
        { id: "settings-general", label: "General", icon: Settings },
        { id: "settings-account", label: "Account", icon: UserRound },
        {
          id: "settings-usage",
          label: "Usage & billing",
          icon: hasHostedService() ? CreditCard : Gauge,
        },
      ],
    },
    {
      label: "Workspace",
      items: [
        { id: "settings-connections", label: "Connected apps", icon: Plug },
        { id: "settings-security", label: "Security", icon: Shield },
        { id: "settings-advanced", label: "Advanced", icon: Wrench },
      ],
    },
  ];
}

/** Returns the groups with only the items whose label contains the text. */
export function findSections(
  groups: readonly SettingsNavGroup[],
  search: string,
): SettingsNavGroup[] {
  // A blank search becomes "", which every label contains, so nothing is filtered out. Group
  // labels aren't searched: "personal" finds nothing.
  const wanted = search.trim().toLowerCase();
  return groups
    .map(({ label, items }) => {
      return { label, items: items.filter((item) => item.label.toLowerCase().includes(wanted)) };
    })
    .filter(({ items }) => items.length > 0);
}
