/**
 * The second click of a double click acts on whatever the first one has brought under the pointer: another row's
 * "删除", or the question that was just asked. Keys, and clicks that the system counts apart, are first ones.
 */
export const isFirstClick = ({ detail }: MouseEvent) => detail < 2;
