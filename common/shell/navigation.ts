/** The page of shared workspaces, which isn't part of this build. */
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

/** The entries of the navigation rail. The menu numbers them in the same order. */
export const RAIL_DESTINATIONS: readonly RailDestination[] = railDestinations(TEAMS_PAGE_ENABLED);

/** Requests from the menu, its shortcuts and the jump list to the page. */
export type MenuCommand =
  | "new-task"
  | "open-board-folder"
  | "settings"
  | "diagnostics"
  | `theme:${"light" | "dark" | "system"}`
  | `navigate:/${string}`;

export type MenuCommandSource = "menu" | "jump_list";

/** The key of a page's markers and screenshots: `#/ledger` gives `ledger`. */
export function surfaceKey(route: string): string {
  return route.replace(/^#\//, "").replace(/[^A-Za-z0-9-]/g, "") || "estate";
}
