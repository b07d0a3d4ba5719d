import { Copy, Hexagon, LayoutGrid, Rows3, Scale, Settings, Users } from "lucide-react";
import { RAIL_DESTINATIONS, type RailDestination } from "../../../common/shell/navigation.js";
import { isWebShell } from "../../lib/bridge.js";
import { shortcutText } from "../../lib/shortcutText.js";
import type { LucideIcon } from "../ui/Icon.js";

export interface NavItem extends RailDestination {
  id: string;
  icon: LucideIcon;
  /** Shown beside the label in the rail. */
  subtitle?: string;
}

const LOOKS: Readonly<Record<string, Partial<NavItem>>> = {
  "/ledger": { icon: Rows3 },
  "/agents": { icon: LayoutGrid },
  "/teams": { icon: Users },
  "/chain": { id: "audit-chain", icon: Hexagon, subtitle: "hash-chained" },
  "/authority": { icon: Scale },
  "/drift": { icon: Copy },
  "/settings": { icon: Settings },
};

/** The entries of the rail, in the order in which the menu numbers them. */
const SECONDARY_NAV: readonly NavItem[] = RAIL_DESTINATIONS.map((destination) => ({
  id: destination.path.slice(1),
  icon: Rows3,
  ...LOOKS[destination.path],
  ...destination,
}));

/** In a browser, only Settings is available. */
export function placesHere(): readonly NavItem[] {
  return isWebShell() ? SECONDARY_NAV.filter(({ path }) => path === "/settings") : SECONDARY_NAV;
}

/** The shortcut for a page, by its position in the rail. */
export function shortcutOf(path: string): string | null {
  const place = SECONDARY_NAV.findIndex((item) => item.path === path) + 1;
  return place > 0 ? shortcutText(String(place)) : null;
}
