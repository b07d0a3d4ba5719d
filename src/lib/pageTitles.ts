interface PageTitle {
  title: string;
  subtitle?: string;
}

const PAGE_TITLES: Readonly<Record<string, PageTitle>> = {
  "/teams": {
    title: "Teams",
    subtitle: "Your shared workspaces and the people who can access them.",
  },
  "/ledger": { title: "My work", subtitle: "Every task on this board and where it stands." },
  "/agents": {
    title: "Agent runs",
    subtitle: "Direct the work. Watch it happen. Review what comes back.",
  },
  "/chain": {
    title: "Record",
    subtitle: "Every return, hashed and linked to the one before it.",
  },
  "/authority": {
    title: "Approvals",
    subtitle: "Your standing rules, the disputes filed against them, and what settled each one.",
  },
  "/drift": {
    title: "Drift check",
    subtitle:
      "Flags a return that brings back something your recorded decisions ruled out, and quotes both sides.",
  },
  // The page adds its own subtitle, which says what is connected.
  "/settings": { title: "Settings" },
  "/board": {
    title: "Board",
    subtitle: "Every task once — the record beside the machine, never blended.",
  },
};

/**
 * The title for a page's header: `<PageHeader {...pageTitleFor("/ledger")} />`. Paths below a page
 * use the title of that page.
 */
export function pageTitleFor(path: string): PageTitle {
  const section = `/${path.split(/[/#?]/).find(Boolean) ?? ""}`;
  const known = path.startsWith("/project/") ? undefined : PAGE_TITLES[section];
  return known ?? { title: path };
}
