import { createEvent, fireEvent } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { pressedByMouse } from "./presses.js";

test("counts only the first of several quick clicks on a button, wherever the others are", () => {
  document.body.innerHTML = "<button>Run</button><button>Stop</button><p>A word</p>";
  const [run, stop] = document.querySelectorAll("button");
  const word = document.querySelector("p");
  if (!run || !stop || !word) throw new Error("The page is empty.");
  const press = vi.fn();
  for (const button of [run, stop]) button.addEventListener("click", press);
  /** Returns whether the browser moves the focus there or selects the word. */
  const click = (place: Element, detail: number) => {
    const isFollowed = fireEvent.mouseDown(place, { detail });
    fireEvent.click(place, { detail });
    return isFollowed;
  };
  const followed = [click(run, 1), click(run, 2), click(stop, 3), click(word, 4)];
  expect(followed).toEqual([true, false, false, false]);
  expect(press).toHaveBeenCalledTimes(1);
  // The keyboard counts none.
  for (const detail of [0, 0, 1]) click(run, detail);
  expect(press).toHaveBeenCalledTimes(4);
  // What has appeared where he selects a word.
  expect([click(word, 1), click(word, 2), click(run, 3)]).toEqual([true, true, false]);
  expect(press).toHaveBeenCalledTimes(4);
  // Such as one that goes on to the next record, whose text moves the button away.
  run.dataset.eachClick = "";
  expect([click(run, 1), click(run, 2), click(word, 3)]).toEqual([true, false, false]);
  expect(press).toHaveBeenCalledTimes(7);
  expect([click(stop, 1), click(run, 2)]).toEqual([true, false]);
});

test("holds back the second press of a double click, which would close the list that the first opened", () => {
  document.body.innerHTML = "<button>Agent</button><p>A word</p>";
  const press = vi.fn();
  document.addEventListener("pointerdown", press);
  /** Returns whether the page gets to know of it. */
  const reaches = (name: "button" | "p", x: number, timeStamp: number) => {
    const place = document.querySelector(name) ?? document.body;
    const event = createEvent.pointerDown(place);
    const at = { x: { value: x }, y: { value: 9 }, timeStamp: { value: timeStamp } };
    Object.defineProperties(event, at);
    press.mockClear();
    fireEvent(place, event);
    return press.mock.calls.length === 1;
  };
  expect(reaches("button", 50, 1000)).toBe(true);
  // The open list covers the page.
  expect(reaches("p", 52, 1300)).toBe(false);
  expect(reaches("button", 90, 1400)).toBe(true);
  expect(reaches("button", 90, 2000)).toBe(true);
  expect([reaches("p", 9, 2100), reaches("p", 9, 2200)]).toEqual([true, true]);
  document.removeEventListener("pointerdown", press);
});

test("doesn't take a screen reader for the mouse", () => {
  for (const detail of [1, 0]) {
    fireEvent.pointerDown(document.body);
    fireEvent.mouseDown(document.body, { detail });
    expect(pressedByMouse()).toBe(detail === 1);
  }
});
