import { useEffect, useState } from 'react'
import type { CodeRequest } from '../../../common/cloud/account'
import { getMessageCode } from '../../shell/cloud/account'
import { appToast } from '../../shell/feedback/toast'
import { Button } from '../../ui'

const SECONDS_BETWEEN_CODES = 60

export interface CodeButtonProps {
  /** Where the code goes, or nothing when the address breaks a rule; the field then says which. */
  receiver: () => Promise<CodeRequest | undefined>
  sentText: string
  /** The next thing to do is to type the code. The note says where it appears. */
  onSent: (note?: string) => void
}

export function CodeButton({ receiver, sentText, onSent }: CodeButtonProps) {
  const [loading, setLoading] = useState(false)
  const [countdown, setCountdown] = useState(0)
  const counting = countdown > 0
  useEffect(() => {
    if (!counting) return
    const timer = setInterval(() => setCountdown(seconds => seconds - 1), 1000)
    return () => clearInterval(timer)
  }, [counting])

  const requestCode = async () => {
    const request = await receiver()
    if (!request) return
    setLoading(true)
    try {
      const { code, msg, result } = await getMessageCode(request)
      if (code === 'success') {
        appToast.success(sentText)
        setCountdown(SECONDS_BETWEEN_CODES)
        onSent(result?.note)
      } else appToast.error(msg || '发送验证码失败')
    } catch (error) {
      // The client has told the user.
      console.error('Send code error:', error)
    }
    setLoading(false)
  }

  return (
    <span className="mr-1.5 border-l pl-3">
      <Button variant="link" className="tabular-nums" loading={loading} disabled={counting} onClick={requestCode}>
        {counting ? `${countdown}s重试` : '获取验证码'}
      </Button>
    </span>
  )
}
