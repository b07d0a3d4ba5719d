// Sets the theme before the first paint. A classic script of the oldest kind: it runs before
// anything else, and a failure here must never keep the page from opening.
(() => {
  var choice = "system";
  try {
    choice = localStorage.getItem("corvane-theme") || "system";
  } catch (_unreadable) {}
  var dark = choice === "dark";
  if (choice === "system") {
    try {
      dark = matchMedia("(prefers-color-scheme: dark)").matches;
    } catch (_unknown) {}
  }
  var root = document.documentElement;
  if (dark) root.classList.add("dark");
  root.setAttribute("data-theme", dark ? "dark" : "light");
})();
