// The core tools as a model sees them, and the form in which every tool is sent.
import { isRecord, membersOf } from '#common/loose';
import type { McpTool } from '#common/records/mcpServer';
import type { FunctionDef } from '#common/records/skill';
import type { ToolDefinition } from '#main/models/callLLM';

export const KB_TOOL_NAMES = ['kb_list', 'kb_search', 'kb_stats'] as const;

const text = (description: string) => ({ type: 'string', description });
const texts = (description: string) => ({ type: 'array', items: { type: 'string' }, description });

/**
 * `Name` keeps the literal name in the type, where a plain `string` would lose it. Without
 * `required` the key is left out altogether, as for `kb_list`, whose one parameter is optional.
 */
function coreTool<Name extends string>(
  name: Name,
  description: string,
  properties: Record<string, unknown>,
  required?: string[],
): FunctionDef & { name: Name } {
  return { name, description, parameters: { type: 'object', properties, ...(required && { required }) } };
}

/**
 * These texts are all that a model knows of the tools, so they must change together with the code
 * that keeps their promises: `pieceOf` for `offset` and `next_offset`, `makeImage` for the default
 * size 1:1, `copyToWorkspace` for the `images` folder, the added extension and the numbered names.
 * `required` lists only what every action needs. The prompt, provider and model of `image_gen` are
 * needed by `generate` alone, and `executeImageGen` answers with an error where one is missing.
 */
export const coreToolDefs = [
  coreTool(
    'file_ops',
    '文件系统操作：读取、写入、追加、列目录、创建目录、删除、复制、重命名、glob匹配、JSON读写、查找最新文件。' +
      '同一回复中的 file_ops 和 run_command 按顺序逐个执行，前面的写入、复制、移动或程序运行未成功时，delete 不执行',
    {
      action: {
        type: 'string',
        enum: [
          'read',
          'write',
          'append',
          'list',
          'mkdir',
          'exists',
          'stat',
          'delete',
          'copy',
          'rename',
          'glob',
          'read_json',
          'write_json',
          'find_latest',
          'tree',
        ],
        description: '操作类型',
      },
      path: text('文件或目录路径。相对路径解析到当前对话的工作区，绝对路径按字面使用；"." 或空字符串表示工作区根目录'),
      offset: {
        type: 'number',
        description:
          '从第几个字符开始读取（read 时可选，默认 0）。结果带有 next_offset 时内容未完，以它为 offset 继续读取',
      },
      content: text(
        '写入/追加的内容（write/append 时使用）。只能是纯文本，Word、Excel、PPT、PDF、图片请用 run_command 运行脚本处理；' +
          '已有的文本文件保持原来的换行符和编码（内容声明为 UTF-8 的除外），要改变它们请写入新文件，再用 copy 覆盖原文件',
      ),
      dest: text(
        '目标路径（copy/rename 时使用）。以 / 结尾表示放入该文件夹，没有则自动创建；' +
          '若 path 也是以 / 结尾的文件夹，而 dest 不存在，则改名为 dest',
      ),
      pattern: text('glob匹配模式（glob 时使用，如 *.pptx）'),
      data: { type: 'object', description: 'JSON数据对象（write_json 时使用）' },
      extension: text('文件扩展名过滤（find_latest 时使用，如 .pptx）'),
    },
    ['action', 'path'],
  ),
  coreTool(
    'run_command',
    '在系统终端执行命令，返回结构化结果 {exit_code, stdout, stderr, ok}',
    {
      command: text('要执行的命令'),
      cwd: text('工作目录（可选，默认当前对话工作区；相对路径相对工作区解析）'),
      timeout: { type: 'number', description: '超时毫秒数（可选，默认180000）' },
    },
    ['command'],
  ),
  coreTool(
    'image_gen',
    '使用应用中配置的模型服务生成图片。支持两种操作：list_providers 查看可用的图片服务商及其模型，generate 提交生成任务。' +
      '任务在后台运行，图片完成后会自动出现在对话中并保存，也会复制到指定目录；回复中无需嵌入图片。',
    {
      action: {
        type: 'string',
        enum: ['list_providers', 'generate'],
        description: '操作类型：list_providers 查看可用服务商，generate 生成图片',
      },
      prompt: text('图片描述提示词（generate 时必填）'),
      model_provider_id: text('服务商ID（generate 时必填，从 list_providers 获取）'),
      model_id: text('模型ID（generate 时必填，从 list_providers 获取）'),
      size: text(
        '图片尺寸。可用比例：方形 1:1；横向 2:1、3:1、3:2、4:3、5:4、16:9、21:9；竖向 1:2、1:3、2:3、3:4、4:5、9:16、9:21；' +
          '也可用 1:3 到 3:1 之间的自定义比例，或像素尺寸（如 1024x1536）。默认 1:1',
      ),
      output_dir: text('可选，图片另存的目录，相对路径位于工作区内；默认保存到工作区的 images 目录'),
      output_filename: text('可选，自定义输出文件名（不含扩展名，如 cover_bg），已有同名文件时自动加序号'),
      ref_image_ids: texts('可选，用作参考图的图片附件ID。使用系统提示中列出的最近图片附件ID，不要填写 base64 内容'),
    },
    ['action'],
  ),
  coreTool(
    'kb_list',
    '列出当前对话已启用的知识库分类及其文档，用于回答“知识库里有什么”一类的问题。每个文档带有状态：只有状态为“就绪”的文档能被 ' +
      'kb_search 检索到，其他状态仅供诊断，不要向用户承诺可以检索。',
    { category_id: text('可选，只列出该分类；不填则汇总所有已启用的分类') },
  ),
  coreTool(
    'kb_search',
    '在已启用的知识库中做语义与关键词混合检索。当本轮自动注入的初次检索结果与问题不符、相关度偏低，或用户的追问已偏离初次检索时，' +
      '请用改写得更精准的查询再次检索。结果带有相关度分数和来源文档名。',
    {
      query: text('检索语句：根据用户最新问题改写，去掉口语和客套，保留核心实体与意图'),
      top_k: { type: 'number', description: '返回片段数（默认 5，最大 20）' },
      category_ids: texts('可选，只在这些已启用的分类中检索'),
    },
    ['query'],
  ),
];

/**
 * True from the first declared property on. A definition with no `parameters`, or with a schema
 * that lists no properties, counts as having none.
 */
const hasParameters = ({ parameters }: FunctionDef) =>
  Object.keys(membersOf(membersOf(parameters).properties)).length > 0;

/** Some services refuse a function without parameters, so that an empty list gets one that nobody fills in. */
export function normalizeFunctionSchema<T>(definition: T): T {
  // What is not a record has no schema to complete and goes back untouched.
  if (!isRecord(definition)) return definition;
  // Read loosely, because the schema may come from a server or a user's skill and may be missing
  // altogether.
  const parameters = membersOf(definition.parameters);
  const { type, properties } = parameters;
  // Makes a copy, so the stored definition stays without the placeholder, which
  // `withoutPlaceholder` relies on. Other schema members, such as `required`, are kept. `{ name:
  // 'now' }` gets `type: 'object'` and the single property `_placeholder`, which is not listed as
  // required.
  return {
    ...definition,
    parameters: {
      ...parameters,
      type: typeof type === 'string' ? type : 'object',
      properties: hasParameters(definition) ? properties : { _placeholder: text('保留字段，模型无需填充') },
    },
  };
}

/** Some models do fill it in, and strict servers refuse an argument that they don't know. */
export function withoutPlaceholder(args: Record<string, unknown>, definition: FunctionDef): Record<string, unknown> {
  // Needs the definition as it was declared, not the result of `normalizeFunctionSchema`: there
  // the placeholder itself counts as a property, and it would be passed on to the tool. A tool
  // that does declare parameters gets its arguments unchanged, even one that it calls
  // `_placeholder` itself.
  if (hasParameters(definition)) return args;
  const { _placeholder, ...own } = args;
  return own;
}

/**
 * MCP servers call a tool's parameters `inputSchema`. What else they tell of a tool stays here: model services refuse a
 * function with fields that they don't know.
 */
export function mcpToolToOpenAIFunction({ name, description, parameters, inputSchema }: McpTool): FunctionDef {
  // `parameters` wins where a tool has both. Where it has neither, the member is undefined and
  // `normalizeFunctionSchema` has to supply a schema before the function is sent.
  return { name, description, parameters: parameters ?? inputSchema };
}

/** The tool through which a model loads the instructions of a prompt skill. */
export function useSkillTool(skills: { name: string; description: string }[]): ToolDefinition {
  // Keeps the first skill of each name: of `a, b, a` the last has index 2, but `findIndex` gives
  // 0, so it is dropped. `loadPromptSkill` also takes the first match, so for the same list in the
  // same order the description offered and the instructions loaded belong to one skill. Change
  // both or neither.
  const byName = skills.filter(({ name }, index) => skills.findIndex((skill) => skill.name === name) === index);
  const description =
    "IMPORTANT: When the user's request matches any available skill below, you MUST call this tool first to load the " +
    "skill's full instructions before responding. Do NOT attempt to answer directly without loading the skill." +
    `\n\nAvailable skills:\n${byName.map((skill) => `- ${skill.name}: ${skill.description}`).join('\n')}`;
  // The model picks a skill by its name, since that is all the list shows it; the folder is looked
  // up when the call is run.
  const skillName = {
    type: 'string',
    description: 'Name of the skill to load. Must match one of the available skills.',
    enum: byName.map(({ name }) => name),
  };
  // `skill_name` must be the key that the code running `use_skill` reads. The definition is
  // wrapped here, whereas `coreToolDefs` holds bare functions.
  return { type: 'function', function: coreTool('use_skill', description, { skill_name: skillName }, ['skill_name']) };
}
