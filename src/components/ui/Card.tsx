import type { ComponentProps } from "react";
import { classNames } from "../../lib/classNames.js";
import "./card.css";

/** A thing with its own controls: a run, an agent. Never a card in a card. */
export function Card({ className, ...rest }: ComponentProps<"article">) {
  return <article {...rest} className={classNames("card", className)} />;
}
