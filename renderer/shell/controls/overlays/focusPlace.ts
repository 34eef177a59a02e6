// Gives the focus back to a control, or to the nearest place around it when the control has gone with what was done.

/** What the element stands in, from the inside out, each with what stands beside it */
export function placesAround(element: Element | null): Element[] {
  const places: Element[] = [];
  for (let place = element?.parentElement; place && place !== document.body; place = place.parentElement) {
    const isLayer = place.parentElement === document.body; // what stands beside it has nothing to do with it
    const beside = isLayer ? [] : [place.nextElementSibling, place.previousElementSibling];
    for (const near of [place, ...beside]) if (near) places.push(near);
  }
  return places;
}

function take(place: Element): boolean {
  if (!(place instanceof HTMLElement) || !place.isConnected) return false;
  place.focus({ preventScroll: true });
  if (document.activeElement === place) return true;
  if (place.hasAttribute('tabindex')) return false;
  place.tabIndex = -1;
  place.focus({ preventScroll: true });
  const isTaken = document.activeElement === place;
  if (isTaken) place.addEventListener('blur', () => place.removeAttribute('tabindex'), { once: true });
  else place.removeAttribute('tabindex');
  return isTaken;
}

/** `places` were around the element when it was still there. */
export function giveFocus(element: Element, places: Element[]) {
  if (!take(element)) places.some(take);
  else takeOverWhenRemoved(element);
}

/** For a control that may go with what it deletes, at once or after a question: the focus then goes to the nearest place. */
export function takeOverWhenRemoved(element: Element) {
  const places = placesAround(element);
  const observer = new MutationObserver(() => {
    if (element.isConnected) return;
    stop();
    if (document.activeElement === document.body) places.some(take);
  });
  function stop() {
    observer.disconnect();
    document.removeEventListener('focusin', stop);
  }
  observer.observe(document.body, { childList: true, subtree: true });
  document.addEventListener('focusin', stop);
}
