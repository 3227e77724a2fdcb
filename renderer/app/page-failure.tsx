import { CircleAlert } from 'lucide-react'
import { useEffect } from 'react'
import { useRouteError } from 'react-router'
import { Button, EmptyState } from '../ui'

/** Stands in for a page that broke or whose code could not be loaded. */
export function PageFailure() {
  const error = useRouteError()
  useEffect(() => {
    // The page's log takes what nobody caught.
    reportError(error)
  }, [error])
  return (
    <EmptyState
      className="min-h-[80vh]"
      picture={<CircleAlert />}
      title="页面出错了"
      description="重新加载后可以继续使用，已保存的内容不会丢失。"
      action={
        <Button variant="primary" onClick={() => location.reload()}>
          重新加载
        </Button>
      }
    />
  )
}
