/*
 * Builds the prompt text that asks for a person's pose to be changed. The tables hold the choices
 * and the phrase each one stands for, while a request carries the chosen text, an orientation and
 * the flags of what to keep. describePose turns the text and orientation into one fragment, and
 * composePoseChangePrompt sets that fragment, or a reference to a second picture, ahead of the
 * keep sentences and two fixed closing sentences.
 */
import { type KeepFlags, keepAll, keepSentences } from './keeping';

export const POSE_CATEGORIES = [
  { id: 'standing', label: '站姿' },
  { id: 'sitting', label: '坐姿' },
  { id: 'interactive', label: '互动' },
  { id: 'dynamic', label: '动态' },
  { id: 'photo', label: '拍照' },
];

/**
 * Each `category` has to repeat an id from POSE_CATEGORIES; the two tables are not tied together
 * by a type.
 */
export const POSE_PRESETS = [
  { id: 'natural-stand', label: '自然站立', category: 'standing', phrase: '自然站立，双臂自然下垂，重心稳定' },
  { id: 'hands-on-hips', label: '双手叉腰', category: 'standing', phrase: '双手叉腰，身体正立，自信姿态' },
  { id: 'arms-crossed', label: '抱臂胸前', category: 'standing', phrase: '双臂在胸前交叉抱起，姿态稳重' },
  { id: 'hand-in-pocket', label: '单手插袋', category: 'standing', phrase: '一手插裤袋，另一手自然下垂，轻松随性' },
  { id: 'leaning', label: '侧身倚靠', category: 'standing', phrase: '侧身倚靠，重心移向一侧，姿态放松' },
  { id: 'sit-upright', label: '端坐', category: 'sitting', phrase: '端正坐姿，背部挺直，双手放在膝盖上' },
  { id: 'sit-thinking', label: '托腮思考', category: 'sitting', phrase: '坐姿托腮思考，单手撑下巴，目光下垂' },
  { id: 'sit-cross-legged', label: '跷二郎腿', category: 'sitting', phrase: '坐姿翘二郎腿，姿态轻松' },
  { id: 'sit-ground', label: '盘腿地坐', category: 'sitting', phrase: '盘腿坐于地上，背部挺直' },
  { id: 'sit-relax', label: '沙发瘫坐', category: 'sitting', phrase: '半躺式坐姿，姿态放松，身体后仰' },
  { id: 'waving', label: '挥手招呼', category: 'interactive', phrase: '抬手向前挥手打招呼，手掌张开' },
  { id: 'pointing', label: '伸手指向', category: 'interactive', phrase: '伸手指向前方，食指伸直' },
  { id: 'peace-sign', label: '比剪刀手', category: 'interactive', phrase: '比剪刀手 V 字手势，靠近脸颊' },
  { id: 'thumbs-up', label: '点赞', category: 'interactive', phrase: '竖起大拇指点赞，握拳举起' },
  { id: 'heart-hands', label: '比心', category: 'interactive', phrase: '双手在胸前比心，十指相扣' },
  { id: 'walking', label: '行走', category: 'dynamic', phrase: '行走中，迈步前行，双臂自然摆动' },
  { id: 'running', label: '奔跑', category: 'dynamic', phrase: '奔跑中，动态向前，双脚一前一后' },
  { id: 'jumping', label: '跳跃', category: 'dynamic', phrase: '跳跃中，双脚离地，双臂张开' },
  { id: 'turning-back', label: '回头转身', category: 'dynamic', phrase: '回头转身，半侧脸朝向镜头，身体侧立' },
  { id: 'squatting', label: '蹲下', category: 'dynamic', phrase: '蹲下，双膝弯曲，重心降低' },
  { id: 'self-portrait', label: '半身自拍', category: 'photo', phrase: '半身自拍角度，单手举至胸前，自然微笑' },
  { id: 'looking-far', label: '侧身远眺', category: 'photo', phrase: '侧身远眺，视线望向远方，姿态优雅' },
  { id: 'chin-on-hand', label: '托腮看镜头', category: 'photo', phrase: '托腮看镜头，单手轻放下颌' },
  { id: 'arms-open', label: '双臂张开', category: 'photo', phrase: '双臂向两侧张开，迎接拥抱姿态' },
  { id: 'side-glance', label: '回眸侧望', category: 'photo', phrase: '回眸侧望，肩膀微转，姿态优雅' },
] as const;

/**
 * A phrase follows the words 身体朝向： in the prompt, so `back` gives "，身体朝向：背对镜头".
 */
export const BODY_ORIENTATIONS = [
  { id: 'front', label: '正面', phrase: '正对镜头' },
  { id: 'left-3q', label: '左 3/4', phrase: '左侧 3/4 角度' },
  { id: 'right-3q', label: '右 3/4', phrase: '右侧 3/4 角度' },
  { id: 'left-side', label: '左侧', phrase: '左侧侧面' },
  { id: 'right-side', label: '右侧', phrase: '右侧侧面' },
  { id: 'back', label: '背面', phrase: '背对镜头' },
];

/**
 * `as const` keeps each flag a literal, from which KeepFlags can derive the shape of `preserve`.
 * The rows' order is also the order of the kept items in the prompt, however the request orders
 * its flags.
 */
export const POSE_PRESERVE_ITEMS = [
  { flag: 'face', label: '脸 / 身份', phrase: '严格保留人物的脸部五官、肤色与身份特征' },
  { flag: 'outfit', label: '服装', phrase: '保留原有服装款式、颜色与材质' },
  { flag: 'background', label: '背景 / 光线', phrase: '保留原图背景、构图、光线方向与相机角度' },
  { flag: 'hair', label: '发型', phrase: '保留原有发型' },
  { flag: 'bodyShape', label: '体型', phrase: '保留原有体型与身材比例' },
] as const;

export const DEFAULT_PRESERVE_OPTIONS = keepAll(POSE_PRESERVE_ITEMS);

export interface PoseChangeRequest {
  /**
   * May be blank or padded; describePose trims it.
   */
  poseText: string;
  orientationPrompt?: string;
  /**
   * Not read when the prompt is composed: the caller states separately, through `hasPoseRefImage`,
   * that a second picture goes along.
   */
  poseRefDataUri?: string;
  preserve: KeepFlags<typeof POSE_PRESERVE_ITEMS>;
}

/**
 * Trims the ends only, so a line break inside the text survives: " 举手\n回头 " becomes 「举手\n回头」. An
 * empty orientation counts as none.
 */
function describePose({ poseText, orientationPrompt }: PoseChangeRequest) {
  const orientation = orientationPrompt ? `，身体朝向：${orientationPrompt}` : '';
  // `||` and not `??`, because blank text trims to an empty string, which must also fall back to
  // 自然站立.
  return `「${poseText.trim() || '自然站立'}」${orientation}`;
}

export function composePoseChangePrompt(request: PoseChangeRequest & { hasPoseRefImage: boolean }) {
  // A reference picture wins outright: the typed pose and the orientation are both left out, so
  // they cannot contradict it.
  const main = request.hasPoseRefImage
    ? '将第一张图中人物的姿势调整为第二张图中人物的姿势'
    : `将照片中人物的姿势调整为${describePose(request)}`;
  // The keep sentences are spread into the list, so an empty result adds no piece and no doubled
  // space to the joined text.
  return [
    `${main}。`,
    ...keepSentences(POSE_PRESERVE_ITEMS, request.preserve),
    '新姿势需符合人体解剖结构，肢体比例自然，关节弯曲合理，服装贴合新姿势的褶皱与阴影。',
    '不要改变图片中除姿势以外的任何部分。',
  ].join(' ');
}
