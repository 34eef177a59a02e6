import { shallowReactive } from 'vue';

/** Long enough for a screen reader to take it up; afterwards it would be read a second time, in the page */
const KEPT_MS = 5000;

interface Announcement {
  id: number;
  text: string;
  isUrgent: boolean;
}

/** What `UiHost` holds out to screen readers */
export const announcements = shallowReactive<Announcement[]>([]);
let lastId = 0;

/** Has a screen reader say what others see happen. The focus stays; urgent words interrupt what is being read. */
export function announce(text: string, { isUrgent = false } = {}) {
  const announcement = { id: ++lastId, text, isUrgent };
  announcements.push(announcement);
  setTimeout(() => announcements.splice(announcements.indexOf(announcement), 1), KEPT_MS);
}
