// What "图片创作" and "视频创作" list outlives the card that made it, and its project. Its files lie in the project's
// folder, among others that go.
import { selectExistingIds } from '#main/image/generations';
import { listCanvasFileNames } from '#main/video/library';

/** The names that are left without those of creations. One that is still being written counts too. */
export function withoutCreations(projectId: string, names: string[]): string[] {
  if (!names.length) return [];
  const recordOf = (name: string) => /_([^_.]+)\./.exec(name)?.[1] ?? '';
  const pictures = new Set(selectExistingIds(names.map(recordOf)));
  const videos = listCanvasFileNames(projectId);
  const isVideo = (name: string) =>
    videos.some((video) => name.startsWith(video) && /^(-\d+)?\./.test(name.slice(video.length)));
  return names.filter((name) => !pictures.has(recordOf(name)) && !isVideo(name));
}
