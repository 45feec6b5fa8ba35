// Connects the resident Python process that answers questions about the system.
import { splashSend } from '../splash/splash-window';
import { guarded, load } from './late-modules';

export async function connectPythonBridge(): Promise<void> {
  const isConnected = await guarded('警告', '启动', 'py-bridge 启动失败: %s，跳过环境检测', async () => {
    const { isReady, start } = load('processes/py_bridge');
    if (!isReady()) {
      splashSend('正在连接系统检测服务...', 'info', 8, 'bridge');
      await start();
    }
    return true;
  });
  if (isConnected) splashSend('系统检测服务已就绪', 'ok', 8, 'bridge');
  else splashSend('系统检测服务不可用', 'err', 30, 'bridge');
}
