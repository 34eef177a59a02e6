export const NO_PATH = '无法获取文件路径（请确认在桌面端运行）';

/** Empty for a file that lies nowhere, and for every file in a browser tab */
export const pathOf = (file: File) => desktop.pathOf(file).catch(() => '');
