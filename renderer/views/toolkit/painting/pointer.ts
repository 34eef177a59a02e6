import type { Size } from '#shell/pictures/surface';
import type { Point } from './scene';

/** Where the pointer is, in the pixels of a picture that fills the element */
export function toPicturePoint({ clientX, clientY }: MouseEvent, element: Element, picture: Size): Point {
  const { left, top, width, height } = element.getBoundingClientRect();
  return { x: ((clientX - left) / width) * picture.width, y: ((clientY - top) / height) * picture.height };
}
