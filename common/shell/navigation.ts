/** The shared-workspaces page. It is not part of this build. */
export const TEAMS_PAGE_ENABLED: boolean = false;

export interface RailDestination {
  label: string;
  path: `/${string}`;
}

export function railDestinations(teamsPage: boolean): RailDestination[] {
  return [
    { label: "My work", path: "/ledger" },
    { label: "Agent runs", path: "/agents" },
    ...(teamsPage ? [{ label: "Teams", path: "/teams" } as const] : []),
    { label: "Record", path: "/chain" },
    { label: "Approvals", path: "/authority" },
    { label: "Drift check", path: "/drift" },
    { label: "Settings", path: "/settings" },
  ];
}

/** The places of the navigation rail, in its order; the menu numbers them in the same order. */
export const RAIL_DESTINATIONS: readonly RailDestination[] = railDestinations(TEAMS_PAGE_ENABLED);

/** What the menu, its shortcuts and the jump list ask of the page. */
export type MenuCommand =
  | "new-task"
  | "open-board-folder"
  | "settings"
  | "diagnostics"
  | `theme:${"light" | "dark" | "system"}`
  | `navigate:/${string}`;

export type MenuCommandSource = "menu" | "jump_list";

/** Names a page's markers and its pictures: `#/ledger` gives `ledger`. */
export function surfaceKey(route: string): string {
  return route.replace(/^#\//, "").replace(/[^A-Za-z0-9-]/g, "") || "estate";
}
