import type { ComponentProps } from "react";
import { classNames } from "../../lib/classNames.js";
import "./card.css";

/** Something with its own controls, such as a run or an agent. Don't put cards into cards. */
export function Card({ className, ...rest }: ComponentProps<"article">) {
  return <article {...rest} className={classNames("card", className)} />;
}
