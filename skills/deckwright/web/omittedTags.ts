/** The elements whose closing tags pages may leave out, each with those that it ends when it begins. */
const ENDED_BY = new Map([
  ['p', ['p']],
  ['li', ['li']],
  ['tr', ['tr']],
  ['td', ['td', 'th']],
  ['th', ['td', 'th']],
]);
const CONTAINERS = ['ul', 'ol', 'table'];
const NAMES = [...ENDED_BY.keys(), ...CONTAINERS].join('|');

/** Follows a tag and names the open elements that it ends without closing them; each container has a list of its own. */
function endedElements(containers: string[][], name: string, isClosing: boolean): string[] {
  const open = containers[containers.length - 1] as string[];
  if (CONTAINERS.includes(name)) {
    if (!isClosing) containers.push([]);
    else if (containers.length > 1) return containers.pop() as string[];
    return [];
  }
  if (isClosing) {
    const index = open.lastIndexOf(name);
    return index < 0 ? [] : open.splice(index).slice(1);
  }
  const index = open.findIndex((other) => ENDED_BY.get(name)?.includes(other));
  const ended = index < 0 ? [] : open.splice(index);
  open.push(name);
  return ended;
}

const closingTags = (names: string[]) => names.reduceRight((tags, name) => `${tags}</${name}>`, '');

/** Writes the closing tags of paragraphs, list items and table cells that a page leaves out; others stay as they are. */
export function closeOmitted(markup: string): string {
  const tag = new RegExp(`<(/?)(${NAMES})(?=[\\s/>])`, 'gi');
  const containers: string[][] = [[]];
  let closed = '';
  let position = 0;
  for (let found = tag.exec(markup); found; found = tag.exec(markup)) {
    const ended = endedElements(containers, (found[2] as string).toLowerCase(), found[1] === '/');
    if (!ended.length) continue;
    closed += markup.slice(position, found.index) + closingTags(ended);
    position = found.index;
  }
  return closed + markup.slice(position) + containers.reverse().map(closingTags).join('');
}
